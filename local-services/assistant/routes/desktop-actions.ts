// The owner's computers, and what they have been asked to do.

import type { Hono } from 'hono'
import { posData } from '../../contract.ts'
import { readBody, readText } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import { isRecord } from '../../secrets.ts'
import type { Assistant } from '../assistant.ts'
import { type DesktopOutcome, desktopActionView } from '../desktop-actions.ts'
import { idOf, invalid, ownerOf, pageSize } from './common.ts'

/**
 * Records how the owner's computer is set up and hands it the actions it is to carry out. A
 * computer registers its mode, capabilities and apps, claims a batch of actions, and reports an
 * outcome together with a claim_token. Registering and claiming are refused unless the device_id
 * is that of the session. The routes keep nothing themselves: both groups work on the same desktop
 * object of the assistant.
 */
const MOST = 20

/**
 * One entry that is not a string refuses the whole list. An empty list passes, because every holds
 * when there are no entries.
 */
const texts = (value: unknown, name: string): string[] => {
  if (!Array.isArray(value) || !value.every(one => typeof one === 'string'))
    throw invalid(name, `The ${name} must be a list of names.`)
  return value
}

/** A registration says how the computer is now: repeated, it changes nothing, and so it needs no key. */
export const desktopDeviceRoutes = (app: Hono<SignedInEnv>, { desktop }: Assistant): void => {
  app.put('/desktop-device', async context => {
    const body = await readBody(
      context,
      'device_id',
      'platform',
      'app_version',
      'mode',
      'capabilities',
      'allow_list_summary',
    )
    const id = readText(body, 'device_id')
    if (id !== context.get('session').deviceId) throw invalid('device_id', 'That is another device.')
    const { allow_list_summary: allowed } = body
    // This has to come before allowed.apps is read below, which needs an object. Of the summary,
    // only the apps are registered.
    if (!isRecord(allowed)) throw invalid('allow_list_summary', 'The summary of what is allowed is missing.')
    desktop.register(ownerOf(context), {
      id,
      mode: readText(body, 'mode'),
      capabilities: texts(body.capabilities, 'capabilities'),
      apps: texts(allowed.apps, 'apps'),
    })
    return context.json(posData({ device: { device_id: id } }))
  })
}

export const desktopActionRoutes = (app: Hono<SignedInEnv>, { desktop }: Assistant): void => {
  app.get('/desktop-actions', context => {
    const { status, device_id = '' } = context.req.query()
    // A status must be given: without one the value is undefined, which is refused like any other
    // word.
    if (status !== 'pending') throw invalid('status', 'Only pending actions can be listed.')
    return context.json(posData({ actions: desktop.pending(ownerOf(context), device_id).map(desktopActionView) }))
  })

  app.post('/desktop-actions/claim', async context => {
    const body = await readBody(context, 'device_id', 'limit')
    const limit = pageSize(body.limit, MOST)
    const device = readText(body, 'device_id')
    if (device !== context.get('session').deviceId) throw invalid('device_id', 'That is another device.')
    // Claimed actions are answered just as claim returns them, without going through
    // desktopActionView.
    return context.json(posData({ actions: desktop.claim(ownerOf(context), device, limit) }))
  })

  app.post('/desktop-actions/:id/result', async context => {
    const body = await readBody(context, 'claim_token', 'status', 'reason', 'result')
    if (!['done', 'failed', 'denied'].includes(String(body.status))) throw invalid('status', 'The status is invalid.')
    // The token goes to finish as an argument of its own, so that it does not become part of the
    // outcome.
    const { claim_token, ...outcome } = body
    const action = desktop.finish(ownerOf(context), idOf(context), claim_token, outcome as unknown as DesktopOutcome)
    return context.json(posData({ action: desktopActionView(action) }))
  })
}
