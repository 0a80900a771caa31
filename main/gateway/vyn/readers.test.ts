/*
 * Checks how single values from records are read and written, and how a company or location named
 * in a request is matched against the session. Reading bad input mostly yields an empty value,
 * while bad ids, decimals and unknown places must throw with a telling message. The scope cases
 * run on the one scripted posSession, so its companies and locations decide the expected values.
 */
import { describe, expect, it } from 'vitest'
import { posSession } from '../../identity/scripted-sessions.ts'
import { clockText, mobileDecimal, numeric, positiveId, vynShiftId } from './readers.ts'
import { companyName, location, locationName } from './scope.ts'

describe('readers', () => {
  // The last case has a valueOf and a toString that cannot be called. Number() would throw on it,
  // so numeric must settle objects beforehand.
  it.each([
    ['12.50', 12.5],
    [' ', 0],
    ['12a', 0],
    [true, 1],
    [null, 0],
    [{ valueOf: 1, toString: 1 }, 0],
  ])('read the number %j', (value, number) => expect(numeric(value)).toBe(number))

  it.each([
    ['08:00:00', '08:00'],
    ['8:00', ''],
  ])('read the time %j', (value, time) => expect(clockText(value)).toBe(time))

  it('read ids', () => {
    expect([42, '42'].map(value => positiveId(value, 'x'))).toEqual([42, 42])
    for (const value of ['007', '1.5', '-3', '', null]) expect(() => positiveId(value, 'x')).toThrow('a numeric')
    // This is 2 to the 53rd, one more than the largest safe integer.
    expect(() => positiveId('9007199254740992', 'x')).toThrow("outside Vyn's supported range")
    expect([7, '7', 0, 'x', ''].map(vynShiftId)).toEqual([7, 7, undefined, undefined, undefined])
  })

  it('write decimals of at most four places', () => {
    expect([1.1, 0, 100, 0.1234, 12.5].map(value => mobileDecimal(value, 'x'))).toEqual([
      '1.1',
      '0',
      '100',
      '0.1234',
      '12.5',
    ])
    expect(() => mobileDecimal(0.12345, 'x')).toThrow('at most four decimal places')
    for (const value of [-1, Number.NaN, '5']) expect(() => mobileDecimal(value, 'x')).toThrow('non-negative')
  })
})

describe('the scope of a request', () => {
  it('is the session’s', () => {
    expect(companyName(posSession, undefined)).toBe('Acme')
    expect(() => companyName(posSession, 'Other')).toThrow('the selected company is not part')
    expect(location(posSession, '')).toBeUndefined()
    expect([location(posSession, '2')?.id, location(posSession, 'Quay')?.id]).toEqual([2, 1])
    expect([locationName(posSession, '1'), locationName(posSession, '9')]).toEqual(['Quay', '9'])
  })

  it.each([
    ['12', 'the selected warehouse is not part of the Vyn session'],
    ['Mill', 'the selected warehouse is not part of the Vyn session'],
    ['MAIN', 'ambiguous; choose its location ID'],
  ])('has no location %j', (name, message) => expect(() => location(posSession, name)).toThrow(message))
})
