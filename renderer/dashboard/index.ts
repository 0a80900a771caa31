export { ActivityPage } from './activity-page.tsx'
export { DashboardPage } from './dashboard-page.tsx'
