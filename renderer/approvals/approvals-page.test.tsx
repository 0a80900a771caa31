/*
 * Drives the rendered approvals page from both ends: a mocked bridge on window answers what the
 * desk asks, and `tell` plays events into the listener that the desk registered on mounting. A
 * test opens the page first, then tells it states and presses buttons, and checks both what the
 * page shows and what reached the bridge. `prompt`, `tell` and `promptReady` are shared by the
 * tests, and so is the store of kept reasons, which lives as long as the module.
 */
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type {
  ApprovalDocumentAction,
  ApprovalInboxStatus,
  ApprovalRecovery,
  ApprovalReviewEvent,
  ApprovalReviewState,
} from '../../shared/approvals.ts'
import * as audio from '../audio/index.ts'
import { ScriptedAudioContext } from '../audio/scripted-audio.ts'
import { NativeApprovalsPage } from './index.ts'

/**
 * Its single request can be reviewed by hand and by voice, so both review buttons appear in the
 * list. A test that wants no voice has to take `approvalReview` out of the bridge.
 */
const status: ApprovalInboxStatus = {
  enabled: false,
  automaticSpokenPrompts: false,
  available: true,
  backgroundPush: true,
  voiceSupported: true,
  items: [{ requestId: 'leave:L-1', summary: 'Leave Application L-1.', voiceAvailable: true, manualAvailable: true }],
  hasMore: false,
  loading: false,
  message: 'Current requests you are permitted to review.',
}
/**
 * An active review that the tests spread and vary. Hold has a choice id but isn't available, so it
 * must show up as a disabled option with its explanation.
 */
const review: ApprovalReviewState = {
  viewId: 'v',
  requestId: 'leave:L-1',
  phase: 'reviewing',
  mode: 'manual',
  summary: 'Leave Application L-1.',
  actions: [
    { label: 'Approve', voiceIntent: 'approve', available: true, choiceId: 'a', reasonRequired: false },
    { label: 'Hold', voiceIntent: null, available: false, choiceId: 'h', unavailableReason: 'Only for managers.' },
  ],
  message: 'Review the complete request.',
}

/**
 * Unset until a page has mounted and subscribed, so it can't be called before `open`. Each mounted
 * page replaces it with its own listener.
 */
let tell: (event: ApprovalReviewEvent) => void
/**
 * Read anew at every `pendingAutomatic` call, so a test can swap the prompt while the page is
 * open.
 */
let prompt: { promptId: string; expiresAt: number } | null
let promptReady: () => void

/**
 * The arguments are typed as unknown so that one helper fits every bridge method, and each call
 * makes a separate mock with its own call record.
 */
const answer = <T,>(value?: T) => vi.fn<(...given: unknown[]) => Promise<T | undefined>>(async () => value)

const createBridge = () => {
  const shared = {
    current: answer(null),
    dismiss: answer(),
    recoveries: answer<ApprovalRecovery[]>([]),
    onEvent: vi.fn(),
  }
  return {
    approvalInbox: {
      status: answer(status),
      configure: answer(status),
      refresh: answer(status),
      openNative: answer(),
      // No status is ever pushed, so what the page shows comes from the single `status()` answer.
      // The desk ignores what `refresh` and `configure` return.
      onStatus: () => () => undefined,
    },
    approvalManual: {
      ...shared,
      start: answer(),
      prepare: answer(),
      confirm: answer(),
      recover: answer(),
      reconcile: answer(),
      onEvent(listener: typeof tell) {
        // With `act` around it, React has applied the event when `tell` returns. That's why the
        // tests can assert on the very next line.
        tell = event => act(() => listener(event))
        return () => undefined
      },
    },
    approvalReview: {
      start: answer(),
      pendingAutomatic: vi.fn(async () => prompt),
      startAutomatic: answer(),
      onAutomatic(listener: () => void) {
        // Kept without `act`, so the tests wrap the call themselves. They use an async `act`, as
        // the check that it triggers awaits the bridge.
        promptReady = listener
        return () => undefined
      },
      sendAudio: vi.fn(),
      playbackDrained: answer(),
    },
  }
}

/**
 * `changed` replaces whole parts of the bridge and isn't merged into them: a test that alters one
 * method of `approvalManual` must pass the complete object. The mocks returned are those that the
 * page really uses.
 */
const open = async (changed: object = {}) => {
  const bridge = { ...createBridge(), ...changed }
  // Must come before rendering, because the page creates its desk from the bridge during its first
  // render.
  Object.assign(window, { orvanta: bridge })
  const page = render(<NativeApprovalsPage />)
  // The summary appears once `status()` has been answered, which shows that the desk has started
  // and subscribed.
  await screen.findByText('Leave Application L-1.')
  return { ...bridge, ...page }
}

const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
const isOff = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled

beforeEach(() => {
  // Without a prompt the check that runs on mounting ends at once and leaves `busy` alone.
  prompt = null
  vi.stubGlobal('AudioContext', ScriptedAudioContext)
  // A DOM for tests may lack this method, and a component that scrolls an option into view would
  // throw.
  Element.prototype.scrollIntoView = () => undefined
})
afterEach(() => {
  // Unmounting stops the desk, which closes its spoken part, so it happens while the scripted
  // AudioContext is still in place.
  cleanup()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  // The list is static and outlives a test. Left filled, `made[0]` would be the context of an
  // earlier test.
  ScriptedAudioContext.made.length = 0
})

it('prepares a chosen action, and holds everything else back meanwhile', async () => {
  const { approvalManual, unmount } = await open()
  tell({ type: 'state', state: review })
  // The phase 'reviewing' is active and locks the page although nothing is busy. Closing has to
  // stay possible, and the decision button waits for a choice.
  expect(isOff('Refresh')).toBe(true)
  expect(isOff('Review by voice')).toBe(true)
  expect(isOff('Close approval review')).toBe(false)
  expect(isOff('Review decision')).toBe(true)
  expect(screen.getByText('Hold: Only for managers.')).toBeTruthy()
  const user = userEvent.setup()
  await user.click(screen.getByRole('combobox', { name: 'Decision' }))
  await user.click(await screen.findByRole('option', { name: 'Approve' }))
  // The line breaks of slides are control characters.
  fireEvent.change(screen.getByRole('textbox'), { target: { value: ' as\vplanned ' } })
  press('Review decision')
  // The vertical tab has become a space, while the spaces at both ends are kept: the form trims
  // only to check whether a reason is there.
  expect(approvalManual.prepare).toHaveBeenCalledWith({ viewId: 'v', choiceId: 'a', reason: ' as planned ' })
  // `busy` falls only after the promise of `prepare` has settled, hence the wait.
  await waitFor(() => expect(isOff('Review decision')).toBe(false))
  // Another request begins with an empty form.
  tell({ type: 'state', state: { ...review, viewId: 'w', requestId: 'leave:L-2' } })
  // Reasons are kept by request id, so the text typed for 'leave:L-1' doesn't show for
  // 'leave:L-2'.
  expect(screen.getByRole<HTMLTextAreaElement>('textbox').value).toBe('')
  unmount()
  // The desk's stop function dismisses whichever review is current, here 'w' and no longer 'v'.
  expect(approvalManual.dismiss).toHaveBeenCalledWith({ viewId: 'w' })
})

it('reads the requests when it opens, unless a review is under way', async () => {
  const { approvalInbox, approvalManual, unmount } = await open()
  await waitFor(() => expect(approvalInbox.refresh).toHaveBeenCalledOnce())
  // The refresh on opening bypasses `run`, so it never sets `busy` and the requests can be opened
  // meanwhile.
  expect(isOff('Review request')).toBe(false)
  unmount()
  // 'submitting' isn't among the ended phases, so the desk skips its refresh. The shorter summary
  // can't add a second match for the text that `open` looks for; `findByText` rejects when it
  // finds several.
  const current = answer({ ...review, summary: 'L-1', phase: 'submitting' })
  const later = await open({ approvalManual: { ...approvalManual, current } })
  await screen.findByText('Current review')
  expect(later.approvalInbox.refresh).not.toHaveBeenCalled()
})

it('says why a review was closed, and still has its reason when the request is opened again', async () => {
  const { approvalManual } = await open()
  const reason = () => screen.getByRole<HTMLTextAreaElement>('textbox').value
  tell({ type: 'state', state: review })
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Too long away.' } })
  // Nobody dismissed 'v' here, so the desk passes the message of the closed state on to the page.
  tell({ type: 'state', state: { ...review, phase: 'closed', message: 'Approval review ended.' } })
  expect(screen.getByText('Approval review ended.')).toBeTruthy()
  tell({ type: 'state', state: { ...review, viewId: 'w' } })
  expect(screen.queryByText('Approval review ended.')).toBeNull()
  // The new view id 'w' belongs to the same request, and the reason is looked up by request.
  expect(reason()).toBe('Too long away.')

  // Whoever closes it knows why.
  press('Close approval review')
  expect(approvalManual.dismiss).toHaveBeenCalledWith({ viewId: 'w' })
  // The desk noted 'w' as dismissed when the button was pressed, so this closing message is
  // suppressed.
  tell({ type: 'state', state: { ...review, viewId: 'w', phase: 'closed', message: 'Approval review closed.' } })
  expect(screen.queryByText('Approval review closed.')).toBeNull()
  // Completion empties the kept reason. Closing, as above, leaves it.
  tell({ type: 'state', state: { ...review, phase: 'completed' } })
  tell({ type: 'state', state: { ...review, viewId: 'x' } })
  expect(reason()).toBe('')
})

it('says that earlier decisions can no longer be read', async () => {
  const { approvalManual } = createBridge()
  // Set before `open`, because the desk reads the recoveries as soon as it mounts. Only this first
  // reading reports a failure; later ones keep the old list silently.
  approvalManual.recoveries.mockRejectedValue(new Error('Check in the native application.'))
  await open({ approvalManual })
  expect((await screen.findByRole('alert')).textContent).toBe('Check in the native application.')
})

it('offers no way to close a review whose decision is on its way', async () => {
  await open()
  tell({ type: 'state', state: { ...review, phase: 'submitting' } })
  expect(isOff('Close approval review')).toBe(true)
})

it('takes the second click of a double one for no confirmation', async () => {
  const { approvalManual } = await open()
  tell({ type: 'state', state: { ...review, phase: 'confirming', actionLabel: 'Approve', confirmationId: 'c' } })
  const confirm = screen.getByRole('button', { name: 'Confirm decision' })
  // `detail` counts the clicks in a row, so 2 marks the second half of a double click. `fireEvent`
  // doesn't count by itself, so the number is given.
  fireEvent.click(confirm, { detail: 2 })
  expect(approvalManual.confirm).not.toHaveBeenCalled()
  fireEvent.click(confirm, { detail: 1 })
  expect(approvalManual.confirm).toHaveBeenCalledWith({ viewId: 'v', confirmationId: 'c' })
})

it('lists a decision whose review was closed while its outcome was open', async () => {
  const { approvalManual } = await open()
  // This change to an ended phase already triggers a reading, which still gets the empty list. The
  // step from 'uncertain' to 'closed' triggers the next one, which finds the entry.
  tell({ type: 'state', state: { ...review, phase: 'uncertain' } })
  approvalManual.recoveries.mockResolvedValue([{ recoveryId: 'r', label: 'Previous native decision 1' }])
  tell({ type: 'state', state: { ...review, phase: 'closed' } })
  expect(await screen.findByRole('button', { name: 'Previous native decision 1' })).toBeTruthy()
})

it('reads the waiting decisions anew when one was looked up, in vain too', async () => {
  const { approvalManual } = await open()
  const label = 'Previous native decision 1'
  tell({ type: 'state', state: { ...review, phase: 'uncertain' } })
  approvalManual.recoveries.mockResolvedValue([{ recoveryId: 'old', label }])
  tell({ type: 'state', state: { ...review, phase: 'closed' } })
  await screen.findByRole('button', { name: label })
  // The session was renewed meanwhile.
  approvalManual.recover.mockRejectedValueOnce(new Error('Refresh the native decision recovery list.'))
  // The label stays the same while the id changes from 'old' to 'new'. Only the argument of the
  // second `recover` call proves that the list was read again after the failure.
  approvalManual.recoveries.mockResolvedValue([{ recoveryId: 'new', label }])
  press(label)
  await screen.findByText('Refresh the native decision recovery list.')
  // The error shows before `busy` falls, and until then a click on the disabled button would do
  // nothing.
  await waitFor(() => expect(isOff(label)).toBe(false))
  press(label)
  expect(approvalManual.recover).toHaveBeenLastCalledWith({ recoveryId: 'new' })

  tell({ type: 'state', state: { ...review, phase: 'uncertain' } })
  await waitFor(() => expect(isOff('Check native receipt')).toBe(false))
  approvalManual.recoveries.mockResolvedValue([])
  approvalManual.reconcile.mockImplementationOnce(async () => {
    // Lets the click finish first, so that the event arrives while `reconcile` is still pending.
    await null
    tell({ type: 'state', state: { ...review, phase: 'completed' } })
  })
  press('Check native receipt')
  // Nothing was recovered here: the change from 'uncertain' to 'completed' alone makes the desk
  // read the list again, now empty.
  await waitFor(() => expect(screen.queryByRole('button', { name: label })).toBeNull())
})

it('shows every value of a change, the missing and the empty one too', async () => {
  await open()
  const documentAction: ApprovalDocumentAction = {
    action: 'amend',
    reason: null,
    creates_draft: true,
    changes: [{ section: 'item', field: 'note', label: 'Note', before: null, after: '', row_name: 'r7', row_index: 2 }],
    dependencies: [{ request_id: 'a1', receipt_digest: 'b2' }],
  }
  tell({ type: 'state', state: { ...review, documentAction } })
  const changes = screen.getByRole('region', { name: 'Complete document changes' })
  // The space after the row number is optional in the pattern because a line break may or may not
  // count as one in the accessible name.
  expect(within(changes).getByRole('row', { name: /Item row 2 ?Note note · r7 Not set Empty/ })).toBeTruthy()
  expect(changes.textContent).toContain('1 field changes. All proposed values are shown below.')
  expect(changes.textContent).toContain('Request: a1Receipt: b2')
})

it('has no voice where the build has none', async () => {
  // The status still says that voice is supported, so this shows that the missing bridge part is
  // enough to hide it.
  await open({ approvalReview: undefined })
  expect(screen.queryByRole('button', { name: 'Review by voice' })).toBeNull()
  expect(screen.queryByText('Automatic spoken prompts')).toBeNull()
})

it('plays what is read, and sends only what is said in the window that is open', async () => {
  // Collects one chunk callback for each capture that starts, so an index stands for a listening
  // window in order of opening.
  const hear: Parameters<typeof audio.startAudioCapture>[0]['onChunk'][] = []
  const stopped = vi.fn(async () => undefined)
  vi.spyOn(audio, 'startAudioCapture').mockImplementation(async ({ onChunk }) => {
    hear.push(onChunk)
    return { sampleRate: 24_000, readActivity: () => audio.SILENT_AUDIO_ACTIVITY, stop: stopped }
  })
  const { approvalReview } = await open()
  tell({ type: 'state', state: { ...review, mode: 'voice', phase: 'speaking' } })
  tell({ type: 'playback-start', viewId: 'v', segmentId: 's' })
  // The desk drops audio whose view id isn't the current one. Had it passed, there would be two
  // sources below.
  tell({ type: 'audio', viewId: 'other', segmentId: 's', pcm: new Uint8Array(2) })
  tell({ type: 'audio', viewId: 'v', segmentId: 's', pcm: new Uint8Array(480) })
  expect(screen.getByText('Reading the native request')).toBeTruthy()
  tell({ type: 'playback-done', viewId: 'v', segmentId: 's' })
  // 'playback-done' says that no more audio will come, not that it has been heard. The answer
  // waits until the last source ends.
  expect(approvalReview.playbackDrained).not.toHaveBeenCalled()
  const sources = ScriptedAudioContext.made[0]?.sources ?? []
  expect(sources).toHaveLength(1)
  act(() => sources[0]?.end())
  expect(approvalReview.playbackDrained).toHaveBeenCalledWith({ viewId: 'v', segmentId: 's' })

  const listen = async (listenId: string, lasts: number) => {
    const expiresAt = new Date(Date.now() + lasts).toISOString()
    tell({ type: 'listen', viewId: 'v', listenId, expiresAt })
    // The empty async `act` lets the promise of the capture settle, so its callback is in `hear`
    // before anyone speaks.
    await act(async () => undefined)
  }
  const speak = (window: number) => hear[window]?.(new Float32Array(960), 24_000)
  await listen('first', 60_000)
  expect(screen.getByText('Microphone on')).toBeTruthy()
  speak(0)
  await listen('second', 60_000)
  expect(stopped).toHaveBeenCalledOnce()
  // The first window's callback still exists, but the second window has replaced it, so this chunk
  // must not be sent.
  speak(0)
  speak(1)
  // Expires a millisecond before it begins. Whether or not a capture starts for it, nothing may be
  // sent; `speak` tolerates a missing callback.
  await listen('late', -1)
  speak(2)
  tell({ type: 'stop-capture', viewId: 'v' })
  expect(approvalReview.sendAudio.mock.calls.map(([{ listenId }]) => listenId)).toEqual(['first', 'second'])
  expect(screen.getByText('Microphone off')).toBeTruthy()
})

it('ends a review that can’t be heard', async () => {
  vi.spyOn(audio, 'startAudioCapture').mockRejectedValue(new Error('No microphone was found on this computer.'))
  const { approvalManual } = await open()
  tell({ type: 'state', state: { ...review, mode: 'voice', phase: 'listening' } })
  // The expiry lies far ahead, so that the failed microphone and not the clock ends this review.
  tell({ type: 'listen', viewId: 'v', listenId: 'l', expiresAt: '2099-01-01T00:00:00Z' })
  expect(await screen.findByText('No microphone was found on this computer.')).toBeTruthy()
  expect(approvalManual.dismiss).toHaveBeenCalledWith({ viewId: 'v' })
})

it('starts a prompt that came by itself once', async () => {
  // Set before `open`, since the desk asks for a waiting prompt on starting, without any signal.
  prompt = { promptId: 'p', expiresAt: Date.now() + 15_000 }
  const { approvalReview } = await open()
  await waitFor(() => expect(approvalReview.startAutomatic).toHaveBeenCalledWith({ promptId: 'p' }))
  // 'p' is still pending and unexpired, so only the desk's record of attempted prompts stops a
  // second start.
  await act(async () => promptReady())
  // A new id passes that record, and the expiry one millisecond ago is what rules it out.
  prompt = { promptId: 'late', expiresAt: Date.now() - 1 }
  await act(async () => promptReady())
  expect(approvalReview.startAutomatic).toHaveBeenCalledOnce()
})
