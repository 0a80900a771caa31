// One frame for every list of business records. A new kind of record is a table and its cells:
//
//   const table: RecordTable<RecordSummary> = {
//     columns: [
//       { title: 'Project', width: 'minmax(240px, 2fr)', cell: one => <NameCell mark="P" title={one.title} /> },
//       { title: 'Progress', width: '120px', numeric: true, cell: one => formatQuantity(one.quantity) },
//     ],
//     open: { path: one => `/projects/${pathSegment(one.id)}`, label: one => `View project ${one.id}` },
//   }
//
//   const records = useNumberedRecords({ domain: 'projects', company, search })
//   <RecordListFrame title="Projects" table={table} records={records} texts={…} />
//
// - `useNumberedRecords` reads one page at a time, `useEndlessRecords` goes on as the list is scrolled. Both keep
//   the answers under all that they ask for and begin another selection at its first page.
// - The frame draws loading, failure, emptiness, the rows in view, the paging and the keys that move from row to row.
// - Keep `table` outside the component, or memoise it, as long as no cell needs the component's state.
// - Rows with buttons or links of their own set `controls`. All rows are 64 px high.
//
// What can be done with a row opens in an `OptionsSheet`.
//
// A record opens in a `DetailFrame`, over its list or as a page of its own; `RecordFields` and `LineItems` show what the
// server tells of it. Before an action, `readAgain` reads what decides on it; offers rest on `useReadSinceOpened`.

export { type CsvFile, ExportButton, useCsvExport } from './csv-export.tsx'
export { DetailFrame } from './detail-frame.tsx'
export { DraftEndNotice, DraftEndState, useDraftEnd } from './draft-end.tsx'
export { isMadeOf, isSame } from './known-values.ts'
export { NameCell, StackedCell } from './list-cells.tsx'
export { SaveFailure, useNewerNotice, useNewerVersion } from './newer-version.tsx'
export { knownOption, OptionsSheet } from './options-sheet.tsx'
export { pageAfter, pageCount } from './page-numbers.ts'
export { EXPORT_LIMIT, readAllPages } from './read-all-pages.ts'
export {
  changeRecord,
  deleteContact,
  deleteProduct,
  deleteRecord,
  type RecordChanges,
  refreshAfterContactDelete,
  refreshProductQueries,
  useRecordChanges,
} from './record-changes.ts'
export {
  productFormQuery,
  type RecordTarget,
  readAgain,
  readProductForm,
  recordDetailKey,
  recordDetailQuery,
  refreshAfterSave,
  useReadSinceOpened,
} from './record-detail-query.ts'
export { LineItems, RecordFields } from './record-facts.tsx'
export {
  ListSearch,
  type ListTexts,
  RecordListFrame,
  type RecordTable,
} from './record-list-frame.tsx'
export { RecordRows } from './record-rows.tsx'
export {
  useEndlessRecords,
  useNumberedRecords,
} from './records-query.ts'
