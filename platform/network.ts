/*
 * Chooses for each address between a direct connection and the environment's proxy, and fetches
 * accordingly.
 */
import { once } from '../shared/once.ts'
import type { Network } from './index.ts'
import { readProxy } from './proxy.ts'

/** The runtime's own connections know no proxy. */
export const createNetwork = (environment: Readonly<Record<string, string | undefined>>): Network => {
  const proxy = readProxy(environment)
  const proxyFor: Network['proxyFor'] = url => {
    const { protocol, hostname, port } = new URL(url)
    if (!proxy || !/^(?:https|wss):$/.test(protocol) || proxy.spares.test(`${hostname}:${port || 443}`)) return null
    return proxy.address.href
  }
  // Called only after `proxyFor` returned an address, so undici isn't loaded for direct requests.
  const tunnel = once(async () => {
    const { ProxyAgent } = await import('undici')
    return new ProxyAgent({ uri: proxy?.address.href ?? '' })
  })
  return {
    proxyFor,
    async fetch(target, options) {
      const url = target instanceof Request ? target.url : `${target}`
      if (proxyFor(url) === null) return fetch(target, options)
      return fetch(target, { ...options, dispatcher: await tunnel() } as RequestInit)
    },
  }
}
