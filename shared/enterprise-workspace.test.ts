/*
 * Checks which typed names, hosts and addresses yield a workspace address, and which yield null.
 */
import { expect, it } from 'vitest'
import { VYN_ENTERPRISE_DOMAIN as domain, vynEnterpriseSiteUrl } from './enterprise-workspace.ts'

it.each([
  ['Acme', 'acme'],
  [` acme.${domain}. `, 'acme'],
  [`https://ACME.${domain}/app?x=1#y`, 'acme'],
  ['a'.repeat(63), 'a'.repeat(63)],
  ['a'.repeat(64), null],
  ['-acme', null],
  ['acme-', null],
  [`north.acme.${domain}`, null],
  [`acme.${domain}:8443`, null],
  [domain, null],
  ['', null],
])('finds the workspace of %j', (typed, label) => {
  // A null label stays null through "&&", so refused input must give exactly null.
  expect(vynEnterpriseSiteUrl(typed)).toBe(label && `https://${label}.${domain}`)
})
