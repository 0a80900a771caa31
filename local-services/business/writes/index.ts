// Every change of the records, whichever service it comes through. A change that cannot be made is refused before
// anything is touched.

export { byClientId, Refusal } from './common.ts'
export * from './contacts.ts'
export * from './expenses.ts'
export * from './products.ts'
export * from './sales.ts'
export * from './tasks.ts'
