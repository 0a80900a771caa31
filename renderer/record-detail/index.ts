export { ReadOnlyRecordDetail, type RecordDetailProps } from './record-detail.tsx'
