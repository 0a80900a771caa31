// The switches that an ERPNext server sets for an account while the application runs, asked once for each session.

import { useEffect } from 'react'
import { desktopMobilePath } from '../../shared/endpoint-policy.ts'
import { fields } from '../../shared/plain-checks.ts'
import type { RendererSession } from '../../shared/session.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { useAppStore, type WorkspaceCapabilities } from './app-store.ts'
import { seesNoLess } from './same-account.ts'

export const WORKSPACE_CAPABILITIES_PATH = desktopMobilePath('capabilities')
const MAX_REASON = 300
export const FILES_OFF_REASON = 'Your administrator has not enabled workspace files for your account.'

export const sessionHasWorkspaceCapabilities = (session: RendererSession | null): boolean =>
  session !== null && session.backend !== 'vyn'

const normalizeSwitch = (value: unknown): { enabled: boolean; reason?: string } => {
  const { enabled, reason } = fields(value)
  if (enabled !== false && enabled !== 0) return { enabled: true }
  const text = typeof reason === 'string' ? reason.trim().slice(0, MAX_REASON) : ''
  return text ? { enabled: false, reason: text } : { enabled: false }
}

/** Everything counts as on that the server doesn't switch off. */
export const normalizeWorkspaceCapabilities = (raw: unknown): WorkspaceCapabilities => ({
  files: normalizeSwitch(fields(raw).files),
})

/** What the server said last, as far as it counts for this session. */
const heldFor = (session: RendererSession): WorkspaceCapabilities | null => {
  const held = useAppStore.getState().workspaceCapabilities
  return seesNoLess(held.session, session) ? held.capabilities : null
}

/** Null after a failed request: then what is known stays. What belongs to an earlier session is dropped. */
export const publishWorkspaceCapabilities = (
  session: RendererSession,
  capabilities: WorkspaceCapabilities | null,
): void => {
  const store = useAppStore.getState()
  if (store.session === session) store.setWorkspaceCapabilities(session, capabilities ?? heldFor(session))
}

/** Called when the server refuses the files of the business, which it had not switched off before. */
export const publishWorkspaceFilesOff = (session: RendererSession, reason: string): void => {
  publishWorkspaceCapabilities(session, {
    ...heldFor(session),
    files: { enabled: false, reason: reason.trim().slice(0, MAX_REASON) || FILES_OFF_REASON },
  })
}

/** The requests that run, by the session that asks. */
const running = new WeakMap<RendererSession, Promise<void>>()

/** Never fails: a failure is published as such. Callers of the same session share one request. */
export const loadWorkspaceCapabilities = (session: RendererSession): Promise<void> => {
  const load = async () => {
    let capabilities: WorkspaceCapabilities | null = null
    try {
      const answer = await desktopBridge().api({ method: 'GET', path: WORKSPACE_CAPABILITIES_PATH })
      capabilities = normalizeWorkspaceCapabilities(answer)
    } catch {
      // Without the switches the build's own features hold.
    }
    running.delete(session)
    publishWorkspaceCapabilities(session, capabilities)
  }
  const request = running.get(session) ?? Promise.resolve().then(load)
  running.set(session, request)
  return request
}

export interface WorkspaceAnswer {
  capabilities: WorkspaceCapabilities | null
  resolved: boolean
}

export const useWorkspaceCapabilities = (wanted = true): WorkspaceAnswer => {
  const session = useAppStore(state => state.session)
  const held = useAppStore(state => state.workspaceCapabilities)
  const applies = wanted && sessionHasWorkspaceCapabilities(session)
  const isAsked = !applies || held.session === session
  // A renewed session asks anew, and goes on with what the one before was told.
  const resolved = isAsked || (held.session !== null && seesNoLess(held.session, session))

  useEffect(() => {
    if (!isAsked && session) void loadWorkspaceCapabilities(session)
  }, [isAsked, session])

  return { capabilities: applies && resolved ? held.capabilities : null, resolved }
}
