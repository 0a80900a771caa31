import { expect, it } from 'vitest'
import { fromBlock, pack, toBlock, unpack } from './wire.ts'

const copies = (value: unknown): unknown[] => {
  const packed = pack(value)
  const block = Buffer.concat(toBlock(packed))
  return packed.blocks.length === 0 ? [unpack(packed.text), fromBlock(block)] : [fromBlock(block)]
}

const large = Uint8Array.from({ length: 100_003 }, (_, at) => at * 7)
const odd = new Uint8Array([9, 0, 1, 2, 3, 4, 5, 6, 7]).subarray(1)

it.each([
  ['a key without a value', { a: undefined }],
  ['an absent key', {}],
  ['null', null],
  ['undefined', undefined],
  ['a list that ends without values', [1, undefined, undefined]],
  ['numbers', [0, -0, 1.1, 2 ** 53, 5e-324, Number.NaN, Infinity, -Infinity]],
  ['texts', ['', '\ud800', '\u2028"\\', '{"$":"undefined"}', 'ж']],
  ['records that own a "$"', { $: 'undefined', v: { $: { $: 1 } }, n: [{ $: undefined }] }],
  ['the key "__proto__"', JSON.parse('{"__proto__":{"a":1},"b":{"__proto__":null}}')],
  ['bytes', { a: odd, b: new Uint8Array() }],
  ['floats', new Float32Array([1.5, Number.NaN, -0])],
  ['many bytes', [large, { text: 'ж', more: large.subarray(3) }, new Float32Array(9000).fill(0.25)]],
  ['a date', [new Date(5), new Date(Number.NaN)]],
])('copies %s', (_, value) => {
  for (const copy of copies(value)) expect(copy).toStrictEqual(value)
})

it('copies the bytes of a buffer, not its class, into memory of their own', () => {
  const [copy] = copies(Buffer.from('abc')) as [Uint8Array]
  expect(copy.constructor).toBe(Uint8Array)
  expect(copy.buffer.byteLength).toBe(3)
})

it('copies what a class instance holds as a plain record', () => {
  class Point {
    x = 1
  }
  expect(copies(new Point())[0]).toStrictEqual({ x: 1 })
})

it.each([
  ['a function', { a: [() => 1] }, 'A function cannot be sent (at a.0).'],
  ['a large integer', 1n, 'A bigint cannot be sent.'],
  ['a map', { m: new Map() }, 'A value of the kind Map cannot be sent (at m).'],
  ['a promise', Promise.resolve(), 'A value of the kind Promise cannot be sent.'],
  ['an error', new Error('x'), 'A value of the kind Error cannot be sent.'],
])('refuses %s', (_, value, message) => {
  expect(() => pack(value)).toThrow(message)
})

it('refuses a record that contains itself', () => {
  const record: Record<string, unknown> = {}
  record.self = record
  expect(() => pack(record)).toThrow('A record that contains itself cannot be sent.')
})
