import { createHash } from 'node:crypto'
import type { Stamped } from '../../business/records.ts'

/** 64 hexadecimal digits that change with every change of the record. */
export const version = (record: Stamped): string =>
  createHash('sha256').update(`${record.id} ${record.revision} ${record.modified}`).digest('hex')
