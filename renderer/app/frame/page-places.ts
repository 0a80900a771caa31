// What the frame does differently from path to path.

import { isWithin, matchReleaseContactDetailRoute, matchReleaseDetailRoute, recordLists } from '../../shell/index.ts'
import { pageAt } from '../page-table.tsx'

/** The path's first segment, or "/" for the dashboard. */
export const sectionOf = (path: string): string => `/${path.split('/')[1] ?? ''}`

export const isAssistantPath = (path: string): boolean => isWithin(path, '/vyn-ai')

/** Pages that no business, location or period narrows down. */
export const isScopeless = (path: string): boolean => isAssistantPath(path) || pageAt(path)?.scopeless === true

const isEditor = (path: string, section: string, presetContact: string) =>
  path.endsWith('/edit') || path === `${section}/new` || path.startsWith(`${section}/new/${presetContact}/`)

/** Invoices and chats bring their own heading, their editors don't. */
const hasOwnHeading = (path: string): boolean =>
  isAssistantPath(path) ||
  (path.startsWith('/sales/') && !isEditor(path, '/sales', 'customer')) ||
  (path.startsWith('/purchases/') && !isEditor(path, '/purchases', 'supplier'))

/** The frame's heading; null where the page brings its own. */
export const pageHeading = (path: string): readonly [title: string, subtitle: string] | null => {
  const heading = pageAt(path)?.heading
  if (heading === null || hasOwnHeading(path)) return null
  return heading ?? pageAt(sectionOf(path))?.heading ?? ['Orvanta', 'Your business, live.']
}

/** The list that a record's path belongs to. A full page takes its place; otherwise the record stands over it. */
export const listOfRecord = (path: string): { list: string; fullPage: boolean } | null => {
  // "/settings/connections" could be a company.
  if (pageAt(path)) return null
  const contact = matchReleaseContactDetailRoute(path)
  if (contact) return { list: `/contacts/${contact.kind}s`, fullPage: contact.fullPage === true }
  const record = matchReleaseDetailRoute(path)
  return record && { list: recordLists[record.domain], fullPage: record.fullPage }
}

/** What fills the page area: a record opens over its list, which stays as far scrolled as it was. */
export const pageBehind = (path: string): string => {
  const record = listOfRecord(path)
  return record && !record.fullPage ? record.list : path
}
