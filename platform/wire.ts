// How values are copied between the application and its pages. Unlike plain JSON the copy tells apart what readers
// tell apart: a key without a value and an absent key, the numbers that JSON lacks, bytes and floats.
// What JSON has no form for stands as a record whose key "$" names its kind; a record that owns such a key is wrapped.

/** The copy as text, and beside it the bytes that are too many to stand in a text. */
export interface Packed {
  text: string
  blocks: Uint8Array[]
}

const INLINE_BYTES = 16 * 1024

const bytesToText = (bytes: Uint8Array): string => {
  let binary = ''
  for (let at = 0; at < bytes.length; at += 8192) binary += String.fromCharCode(...bytes.subarray(at, at + 8192))
  return btoa(binary)
}

const textToBytes = (text: string): Uint8Array => {
  const binary = atob(text)
  const bytes = new Uint8Array(binary.length)
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at)
  return bytes
}

const refuse = (what: string, path: string): never => {
  throw new TypeError(`${what} cannot be sent${path === '' ? '' : ` (at ${path.slice(1)})`}.`)
}

const packNumber = (value: number): unknown =>
  Number.isFinite(value) && !Object.is(value, -0)
    ? value
    : { $: 'number', v: Object.is(value, -0) ? '-0' : String(value) }

const packBytes = (kind: 'bytes' | 'floats', bytes: Uint8Array, blocks: Uint8Array[]): unknown => {
  if (bytes.length <= INLINE_BYTES) return { $: kind, v: bytesToText(bytes) }
  blocks.push(bytes)
  return { $: kind, length: bytes.length }
}

const packValue = (value: unknown, blocks: Uint8Array[], path: string): unknown => {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return value
    case 'number':
      return packNumber(value)
    case 'undefined':
      return { $: 'undefined' }
    case 'object':
      return value === null ? null : packObject(value, blocks, path)
    default:
      return refuse(`A ${typeof value}`, path)
  }
}

const packObject = (value: object, blocks: Uint8Array[], path: string): unknown => {
  if (path.length > 10_000) return refuse('A record that contains itself', '')
  if (Array.isArray(value)) return Array.from(value, (member, index) => packValue(member, blocks, `${path}.${index}`))
  const kind = Object.prototype.toString.call(value).slice(8, -1)
  if (kind === 'Uint8Array' || kind === 'Float32Array') {
    const { buffer, byteOffset, byteLength } = value as Uint8Array | Float32Array
    return packBytes(kind === 'Uint8Array' ? 'bytes' : 'floats', new Uint8Array(buffer, byteOffset, byteLength), blocks)
  }
  if (kind === 'ArrayBuffer') return packBytes('bytes', new Uint8Array(value as ArrayBuffer), blocks)
  if (kind === 'Date') return { $: 'date', v: packNumber((value as Date).getTime()) }
  if (kind !== 'Object') return refuse(`A value of the kind ${kind}`, path)
  // Without a prototype the key "__proto__" is data like any other.
  const record: Record<string, unknown> = Object.create(null)
  for (const [key, member] of Object.entries(value)) record[key] = packValue(member, blocks, `${path}.${key}`)
  return '$' in record ? { $: 'record', v: record } : record
}

/** All that crosses of a failure beside its kind. */
export const failureText = (failure: unknown): string => {
  if (failure instanceof Error) return failure.message
  return typeof failure === 'string' ? failure : ''
}

/** Fails for functions and whatever else is no data. */
export const pack = (value: unknown): Packed => {
  const blocks: Uint8Array[] = []
  return { text: JSON.stringify(packValue(value, blocks, '')), blocks }
}

interface Tagged {
  $: string
  v?: unknown
  length?: number
}

type TakeBlock = (length: number) => Uint8Array

const unpackTagged = ({ $, v, length }: Tagged, take: TakeBlock): unknown => {
  switch ($) {
    case 'undefined':
      return undefined
    case 'number':
      return Number(v)
    case 'date':
      return new Date(unpackValue(v, take) as number)
    case 'record':
      return unpackMembers(v as object, take)
    case 'bytes':
    case 'floats': {
      const bytes = length === undefined ? textToBytes(v as string) : take(length)
      return $ === 'bytes' ? bytes : new Float32Array(bytes.buffer)
    }
    default:
      throw new TypeError('Not a copied value')
  }
}

const unpackMembers = (value: object, take: TakeBlock): unknown => {
  const members = value as Record<string, unknown>
  for (const key of Object.keys(members)) members[key] = unpackValue(members[key], take)
  return members
}

const unpackValue = (value: unknown, take: TakeBlock): unknown => {
  if (typeof value !== 'object' || value === null) return value
  return Object.hasOwn(value, '$') ? unpackTagged(value as Tagged, take) : unpackMembers(value, take)
}

export const unpack = (text: string, blocks: Uint8Array = new Uint8Array()): unknown => {
  const value = JSON.parse(text) as unknown
  if (!text.includes('"$"')) return value
  let at = 0
  // Each value gets memory of its own: it may outlive the message by far.
  return unpackValue(value, length => {
    at += length
    return blocks.slice(at - length, at)
  })
}

/** A packed value as one run of bytes: the length of its text, the text, the blocks. */
export const toBlock = ({ text, blocks }: Packed): Uint8Array[] => {
  const encoded = new TextEncoder().encode(text)
  return [new Uint8Array(new Uint32Array([encoded.length]).buffer), encoded, ...blocks]
}

export const fromBlock = (block: Uint8Array): unknown => {
  // A Node.js buffer would hand out views of its memory where a plain array hands out copies.
  const bytes = new Uint8Array(block.buffer, block.byteOffset, block.byteLength)
  const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true)
  return unpack(new TextDecoder().decode(bytes.subarray(4, 4 + length)), bytes.subarray(4 + length))
}
