// What the service offers beside records: the documents library, the shifts and the PDF of a final invoice.
export { downloadPdf } from './invoice-pdf.ts'
export { createVynDocuments } from './library.ts'
export { createShiftList } from './shifts.ts'
