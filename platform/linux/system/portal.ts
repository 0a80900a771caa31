import { randomBytes } from 'node:crypto'
import type { Variant } from '@jellybrick/dbus-next'
import type { Bus, BusObject } from './bus.ts'

const NAME = 'org.freedesktop.portal.Desktop'
const PATH = '/org/freedesktop/portal/desktop'

const portal = (kind: string): BusObject => ({ name: NAME, path: PATH, interface: `org.freedesktop.portal.${kind}` })

/** The desktop offers no such dialog; another way has to be found. */
export class NoPortalError extends Error {
  override readonly name = 'NoPortalError'
}

/** It has the dialog, but refused it or hasn't answered: the dialog may still come. */
export class WithheldDialogError extends NoPortalError {}

/** A failure that nobody on the bus has told is a missing answer. */
const isWithheld = (failure: unknown): boolean => {
  const { type } = failure as { type?: unknown }
  return type === undefined || String(type).startsWith('org.freedesktop.portal.Error.')
}

interface PortalRequest {
  kind: 'FileChooser' | 'Print'
  member: string
  owner: number | null
  title: string
  /** What the method takes between the title and the options. */
  between?: { signature: string; body: unknown[] }
  options: Record<string, Variant>
}

/** Asks for a dialog and waits for the user. Null: cancelled. */
export const askPortal = async (bus: Bus, request: PortalRequest): Promise<Record<string, unknown> | null> => {
  const missing = (cause: unknown): never => {
    throw new NoPortalError('The desktop offers no such dialog.', { cause })
  }
  const connection = await bus.connect().catch(missing)
  const token = `orvanta${randomBytes(8).toString('hex')}`
  const sender = (connection.bus.name ?? '').slice(1).replaceAll('.', '_')
  const path = `${PATH}/request/${sender}/${token}`

  let settle: (answer: Record<string, unknown> | null) => void = () => undefined
  let fail: (failure: Error) => void = () => undefined
  const answered = new Promise<Record<string, unknown> | null>((resolve, reject) => {
    settle = resolve
    fail = reject
  })
  answered.catch(() => undefined) // It may fail before the call below has returned.
  const stops = await Promise.all([
    bus.onSignal(NAME, { path, interface: 'org.freedesktop.portal.Request', member: 'Response' }, ([code, results]) =>
      settle(code === 0 ? (results as Record<string, unknown>) : null),
    ),
    bus.onOwner(NAME, present => {
      if (!present) fail(new Error('The dialog ended unexpectedly.'))
    }),
  ]).catch(missing)
  try {
    const { between = { signature: '', body: [] } } = request
    await bus
      .call(portal(request.kind), request.member, `ss${between.signature}a{sv}`, [
        request.owner === null ? '' : `x11:${request.owner.toString(16)}`,
        request.title,
        ...between.body,
        { ...request.options, handle_token: new connection.library.Variant('s', token) },
      ])
      .catch(cause => {
        if (isWithheld(cause)) throw new WithheldDialogError('The desktop did not open its dialog.', { cause })
        return missing(cause)
      })
    return await answered
  } finally {
    for (const stop of stops) stop()
  }
}

/** What a portal wraps each result in. */
export const unwrap = (value: unknown): unknown => (value as { value?: unknown } | undefined)?.value
