/*
 * Checks what `useFilesAccess` reports for the signed-in session: from the server's answer for
 * ERPNext, from the session's own capabilities for Vyn POS. Each test puts a session into the
 * store, renders the hook and lets the mocked `api` answer, fail or stay pending. Later tests
 * renew the session while the hook stays mounted, to see which answer counts.
 */
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RendererSession } from '../../shared/session.ts'
import { useAppStore } from './app-store.ts'
import { type FilesAccess, notOffered, useFilesAccess } from './files-access.ts'
import { erpnextSession, vynSession } from './sessions.fixture.ts'
import { FILES_OFF_REASON, publishWorkspaceFilesOff } from './workspace-capabilities.ts'

const api = vi.fn<(request: unknown) => Promise<unknown>>()

beforeEach(() => {
  // `true` replaces the whole state instead of merging, so no session or filter is left from the
  // test before.
  useAppStore.setState(useAppStore.getInitialState(), true)
  api.mockReset()
  Object.assign(window, { orvanta: { api, files: { list: () => undefined, search: () => undefined } } })
})
afterEach(cleanup)

/**
 * The empty async `act` lets an answer that is already there arrive. With one still pending, this
 * returns the unresolved state. The hook stays mounted until `cleanup`.
 */
const accessOf = async (session: RendererSession): Promise<FilesAccess> => {
  useAppStore.getState().setSession(session)
  const { result } = renderHook(useFilesAccess)
  await act(async () => undefined)
  return result.current
}

const full = { enabled: true, write: true, resolved: true, reason: '' }

// Only a clear no turns files off: `false` or 0 does, while the text `'false'`, a missing entry,
// nonsense or a failed request leave full access. Reasons are trimmed and cut to 300 characters,
// and a missing one gets the default.
it.each([
  [{ files: { enabled: false, reason: '  Ask Bo. ' } }, { ...notOffered, reason: 'Ask Bo.' }],
  [{ files: { enabled: 0 } }, { ...notOffered, reason: FILES_OFF_REASON }],
  [{ files: { enabled: false, reason: 'x'.repeat(400) } }, { ...notOffered, reason: 'x'.repeat(300) }],
  [{ files: { enabled: 'false' } }, full],
  [{}, full],
  ['nonsense', full],
  [new Error('no answer'), full],
])('takes %j from an ERPNext server', async (answer, access) => {
  api.mockImplementation(async () => {
    if (answer instanceof Error) throw answer
    return answer
  })
  expect(await accessOf(erpnextSession())).toEqual(access)
})

it.each([
  ['read_write_all', full],
  ['read_only', { ...full, write: false }],
  ['unavailable', notOffered],
])('takes "%s" from a Vyn POS session, which no server is asked about', async (documents, access) => {
  const session = vynSession({ vynCapabilities: { documents } })
  expect(await accessOf(session)).toEqual(access)
  // Publishing that files are off must not lead to a request for such a session either.
  act(() => publishWorkspaceFilesOff(session, 'Off'))
  expect(api).not.toHaveBeenCalled()
})

it('asks once for each session record and drops what comes too late', async () => {
  // Keeps the resolvers, so that the test can answer the requests in its own order.
  const answers: ((answer: unknown) => void)[] = []
  api.mockImplementation(() => new Promise(resolve => answers.push(resolve)))
  expect(await accessOf(erpnextSession())).toEqual({ ...notOffered, resolved: false })
  // A second hook for the same session shares the pending request: still one.
  const { result } = renderHook(useFilesAccess)
  await act(async () => undefined)
  expect(answers).toHaveLength(1)

  const renewed = erpnextSession()
  await act(async () => useAppStore.getState().setSession(renewed))
  expect(answers).toHaveLength(2)
  // The first session's refusal arrives after the renewal. It must neither settle the new
  // session's access nor turn files off.
  await act(async () => answers[0]?.({ files: { enabled: false } }))
  expect(result.current.resolved).toBe(false)
  await act(async () => answers[1]?.({}))
  expect(result.current).toEqual(full)

  // Takes effect at once on the mounted hook, without a third request. A blank reason falls back
  // to the default.
  act(() => publishWorkspaceFilesOff(renewed, '   '))
  expect(result.current).toEqual({ ...notOffered, reason: FILES_OFF_REASON })
  expect(answers).toHaveLength(2)
})

it('goes on with the last answer while a renewed session asks anew, but not for fewer rights', async () => {
  api.mockResolvedValueOnce({ files: { enabled: false, reason: 'Ask Bo.' } })
  await accessOf(erpnextSession())
  const { result } = renderHook(useFilesAccess)
  const off = { ...notOffered, reason: 'Ask Bo.' }
  // With no earlier answer a failed request means full access, as in the table above. Here the
  // refusal already known has to outlast it.
  api.mockRejectedValueOnce(new Error('no answer'))
  act(() => useAppStore.getState().setSession(erpnextSession()))
  // Read before the new request settles: the old answer bridges the wait.
  expect(result.current).toEqual(off)
  await act(async () => undefined)
  expect([api.mock.calls.length, result.current]).toEqual([2, off])
  api.mockResolvedValueOnce({})
  // Other permissions end the carrying over: access is unresolved until the server has answered
  // for them.
  act(() => useAppStore.getState().setSession(erpnextSession({ permissions: [] })))
  expect(result.current.resolved).toBe(false)
  await act(async () => undefined)
  expect(result.current).toEqual(full)
})
