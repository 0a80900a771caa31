import type { Fields } from '../../../../shared/checks.ts'
import type { RecordActions, RecordField } from '../../../../shared/records.ts'
import { numeric, primitive, text } from '../readers.ts'

/** Nothing for a missing text or flag; a missing number is 0. */
export const field = (
  name: string,
  label: string,
  source: unknown,
  type: RecordField['type'] = 'Data',
  currency = '',
): RecordField | undefined => {
  const value = type === 'Currency' || type === 'Float' || type === 'Int' ? numeric(source) : primitive(source)
  if (value === undefined || value === '') return undefined
  return { field: name, label, value, type, ...(currency ? { currency } : {}) }
}

export const compactFields = (list: (RecordField | undefined)[]): RecordField[] => list.filter(one => one !== undefined)

/** The number that a document bears on paper too. Its id is the service's own. */
export const numbered = ({ reference }: Fields): { number?: string } => {
  const number = text(reference)
  return number ? { number } : {}
}

export const NO_ACTIONS: RecordActions = { canEdit: false, canDelete: false, canSubmit: false, canPrint: false }
