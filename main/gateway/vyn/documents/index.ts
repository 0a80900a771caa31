export { createVynDocuments } from './library.ts'
