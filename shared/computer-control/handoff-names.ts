import { isFileName } from '../file-names.ts'

/** Windows takes these for devices, whatever ending they have. */
const DEVICE = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9¹²³])\s*(\.|$)/i

/**
 * A plain file name that means the same file on every system: no folder, no stream of another file, nothing at its end
 * that a system would drop, nothing in it that a reader can't see.
 */
export const isHandoffFileName = (value: unknown): value is string =>
  isFileName(value) &&
  !value.includes(':') &&
  !/[.\s]$/.test(value) &&
  !/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/u.test(value) &&
  !DEVICE.test(value)
