/*
 * Checks how the environment's proxy settings are read and which addresses go around the proxy.
 */
import { expect, it } from 'vitest'
import { createNetwork } from './network.ts'

/**
 * Mixes commas and spaces as separators on purpose, and covers a bare name, a leading dot, a star
 * with a port and a numeric address.
 */
const NO_PROXY = 'acme.test, .branch.test *.shop.test:8443 10.0.0.7'
const https = 'https://books.test/'

it.each([
  ['no proxy', {}, https, null],
  ['an empty one', { HTTPS_PROXY: ' ' }, https, null],
  ['one without a scheme', { HTTPS_PROXY: 'proxy.test:3128' }, https, 'http://proxy.test:3128/'],
  ['small letters', { https_proxy: 'http://a:b@proxy.test' }, 'wss://books.test', 'http://a:b@proxy.test/'],
  ['an address that is none', { HTTPS_PROXY: 'http://:::' }, https, null],
  ['all names spared', { HTTPS_PROXY: 'proxy.test', NO_PROXY: '*' }, https, null],
])('with %s', (_, environment, url, proxy) => {
  expect(createNetwork(environment).proxyFor(url)).toBe(proxy)
})

it.each([
  ['https://acme.test/a', true],
  ['https://pos.acme.test/', true],
  ['https://otheracme.test/', false],
  ['https://acme.test.evil.test/', false],
  ['https://north.branch.test/', true],
  ['wss://shop.test:8443/', true],
  ['https://shop.test/', false],
  ['https://10.0.0.7/', true],
  ['https://10.0.0.70/', false],
  ['http://books.test/', true],
  ['https://localhost:5001/', true],
  ['https://[::1]:5001/', true],
])('reaches %s directly: %s', (url, directly) => {
  const { proxyFor } = createNetwork({ HTTPS_PROXY: 'http://proxy.test', NO_PROXY })
  expect(proxyFor(url) === null).toBe(directly)
})
