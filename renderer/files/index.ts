export { FilesPage } from './files-page.tsx'
export { FilesUnavailablePage } from './files-unavailable.tsx'
