/*
 * Checks which sentence explains a mailbox status: a known reason wins, then a known code, and
 * otherwise the site counts as not answering, even for an inherited name like "constructor".
 */
import { expect, it } from 'vitest'
import { nativeMailReason } from './mail-failures.ts'

it.each([
  ['NATIVE_UNAVAILABLE', 'dispatch_unavailable', /^Your ERPNext site can show mail but cannot send/],
  ['PAUSED', 'something new', /^ERPNext has outgoing email paused/],
  ['paused', '', /^Your ERPNext site did not answer/],
  ['constructor', null, /^Your ERPNext site did not answer/],
  [undefined, undefined, /^Your ERPNext site did not answer/],
])('explains the code %s with the reason %s', (code, reason, sentence) => {
  expect(nativeMailReason(code, reason)).toMatch(sentence)
})
