// A draft's revision travels through the screens as its modification stamp, so that nobody's change is overwritten.

import { VynCapabilityError } from '../../errors.ts'
import { text } from '../readers.ts'

const PREFIX = 'vyn-revision:'

export const revisionStamp = (revision: number): string => `${PREFIX}${revision}`

export const salesRevision = (stamp: unknown, operation: string): number => {
  const value = text(stamp)
  const digits = value.startsWith(PREFIX) ? value.slice(PREFIX.length) : ''
  const revision = /^[1-9]\d*$/.test(digits) ? Number(digits) : 0
  if (revision === 0 || !Number.isSafeInteger(revision))
    throw new VynCapabilityError(operation, 'the draft does not carry a native Vyn revision fence')
  return revision
}
