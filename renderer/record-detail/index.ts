export { ReadOnlyRecordDetail } from './record-detail.tsx'
