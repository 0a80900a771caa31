/*
 * Checks that a repeated path is refused and that known paths lead to their methods.
 */
import { expect, it } from 'vitest'
import { entriesByPath, policyByPath, rendererApiRequestPolicy } from './endpoint-policy.ts'

it('stops the start when a path stands twice', () => {
  expect(() => entriesByPath([...rendererApiRequestPolicy, ...rendererApiRequestPolicy.slice(0, 1)])).toThrow(
    'Duplicate renderer API policy path',
  )
})

it('leads each path to its endpoint', () => {
  // 21 GET and 15 POST endpoints and one mobile GET; adding an endpoint changes this number.
  expect(policyByPath.size).toBe(37)
  expect(policyByPath.get('/api/method/orvanta.desktop_mobile.capabilities')).toMatchObject({ method: 'GET' })
  expect(policyByPath.get('/api/method/orvanta.desktop_api.save_product')).toMatchObject({ method: 'POST' })
})
