/*
 * Checks the consent dialog, the list of steps, the status strip and the controller that feeds
 * them. The component tests render one piece with the fixtures below and press its buttons; the
 * `ChatControl` tests pass in a fake bridge and call the listeners it was given themselves. The
 * fixtures share chat 1 and action 2, so that a step, its question and the session belong
 * together. An allowing button works only after the question has stood for a while, which tests
 * wait out through `canAllow` or skip with fake timers.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { ConsentRequest, ControlSession, DesktopActionUpdate } from '../../shared/computer-control/records.ts'
import { ChatControl } from './chat-control.ts'
import { VynAiComputerControlConsent, VynAiComputerControlStrip, VynAiDesktopActionCard } from './index.ts'

const request: ConsentRequest = {
  id: 'one',
  chat_id: 1,
  action_id: 2,
  tool: 'desktop_read',
  kind: 'observe',
  app: 'Firefox',
  summary: 'Find the form',
  detail: null,
  grantable: true,
  requested_at: '',
}
/**
 * `more` is spread last, so a test names just the members it cares about and overrides the
 * defaults.
 */
const update = (action_id: number, more: Partial<DesktopActionUpdate> = {}): DesktopActionUpdate => ({
  action_id,
  chat_id: 1,
  tool: 'desktop_read',
  app: 'Firefox',
  summary: '',
  status: 'done',
  outcome: null,
  reason: null,
  at: '',
  ...more,
})
const session: ControlSession = {
  chat_id: 1,
  action_id: 2,
  tool: 'desktop_read',
  app: null,
  summary: '',
  scope: 'observe',
  started_at: '',
}

/** Waits until the question has stood for long enough. */
const canAllow = () =>
  vi.waitFor(
    () => expect((screen.getByRole('button', { name: 'Allow once' }) as HTMLButtonElement).disabled).toBe(false),
    3_000,
  )

it('asks with the safest answer in focus, takes one answer, and says when it came too late', async () => {
  const user = userEvent.setup()
  let fail: (failure: Error) => void = () => undefined
  const onDecide = vi.fn(
    () =>
      new Promise<void>((_, reject) => {
        // Keeps the reject function, so that the answer stays pending until the test lets it fail.
        // In between, the dialog can be checked while it is sending.
        fail = reject
      }),
  )
  render(<VynAiComputerControlConsent lastPress={{ current: null }} request={request} onDecide={onDecide} />)
  const dialog = screen.getByRole('alertdialog', { name: 'Let Vyn read what is on screen in Firefox?' })
  expect(dialog.textContent).toContain('Find the form')
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe("Don't allow"))
  await canAllow()
  await user.click(screen.getByRole('button', { name: 'Allow for this chat' }))
  // Escape means "deny" too, but must not send a second answer while the first is under way.
  await user.keyboard('{Escape}')
  expect(onDecide.mock.calls).toEqual([['allow_chat']])
  expect(screen.getAllByRole('button').every(button => (button as HTMLButtonElement).disabled)).toBe(true)
  fail(new Error('That request is no longer waiting for an answer.'))
  expect((await screen.findByRole('alert')).textContent).toBe('That request is no longer waiting for an answer.')
  // The failure has cleared `sending`, so the same dialog takes an answer again.
  await user.keyboard('{Escape}')
  expect(onDecide).toHaveBeenLastCalledWith('deny')
})

it('takes the second click of a double one for no answer, and leave only once the question could be read', async () => {
  const onDecide = vi.fn(async () => undefined)
  const { unmount } = render(
    <VynAiComputerControlConsent lastPress={{ current: null }} request={request} onDecide={onDecide} />,
  )
  const allow = screen.getByRole('button', { name: 'Allow once' })
  // The button is still disabled here, so this click reaches no handler. The one below reaches the
  // refusal, which is enabled from the start, and is dropped because `detail` is 0 and the
  // question hasn't stood long enough.
  fireEvent.click(allow, { detail: 1 })
  // A blank or an Enter that was typed for something else.
  fireEvent.click(screen.getByRole('button', { name: "Don't allow" }), { detail: 0 })
  await canAllow()
  // By now the button is enabled, so only the click count of 2 holds this one back. The single
  // click further down goes through at once, since presses no longer restart the wait after it has
  // run out.
  fireEvent.click(allow, { detail: 2 })
  expect(onDecide).not.toHaveBeenCalled()
  fireEvent.click(allow, { detail: 1 })
  expect(onDecide.mock.calls).toEqual([['allow_once']])
  unmount()
})

it('shows the address once more, and offers no answer for the whole chat where each time is asked', () => {
  // Without an app the question has no name to set in bold, and `grantable: false` leaves out the
  // third button. The detail is shown because the kind isn't "file".
  const address = { ...request, kind: 'open_url', app: null, detail: 'https://tax.test/', grantable: false } as const
  render(<VynAiComputerControlConsent lastPress={{ current: null }} request={address} onDecide={vi.fn()} />)
  expect(screen.getByText('https://tax.test/')).toBeTruthy()
  expect(screen.getAllByRole('button').map(button => button.textContent)).toEqual(["Don't allow", 'Allow once'])
})

it('lists the steps with what became of them', () => {
  // Each step takes another way to its text: an outcome alone, a reason with words of its own that
  // replace the outcome, an unknown reason that leaves the outcome, and an unknown reason without
  // an outcome, where the code itself is shown. "constructor" and "toString" exist on every plain
  // object, so a lookup that didn't ask for own keys would find a function instead of nothing.
  const steps = [
    update(1, { tool: 'desktop_screenshot', app: null, outcome: 'Captured' }),
    update(2, { status: 'denied', reason: 'user_declined', outcome: 'The person did not allow this.' }),
    update(3, { status: 'failed', reason: 'new_code', outcome: 'Something new' }),
    update(4, { status: 'constructor', reason: 'toString' }),
  ]
  const { rerender } = render(<VynAiDesktopActionCard actions={steps} />)
  expect(screen.getByRole('region', { name: 'Steps on this computer' }).textContent).toContain('4 steps')
  expect(screen.getAllByRole('listitem').map(item => item.textContent)).toEqual([
    'Taking a picture of the screen · DoneCaptured',
    "Reading the screen in Firefox · Not allowedYou didn't allow it",
    'Reading the screen in Firefox · FailedSomething new',
    'Reading the screen in Firefox · WaitingtoString',
  ])
  // Step 2 is running, but the question carries the same `action_id`, so the step is shown as
  // waiting for consent.
  rerender(<VynAiDesktopActionCard actions={[update(2, { status: 'running' })]} consent={request} />)
  expect(screen.getByRole('listitem').textContent).toBe('Reading the screen in Firefox · Waiting for your consent')
  rerender(<VynAiDesktopActionCard actions={[]} />)
  expect(screen.queryByRole('region')).toBeNull()
})

it('says what happens now', () => {
  render(<VynAiComputerControlStrip session={session} stopping onStop={vi.fn()} />)
  // Scope "observe" without an app gives "reading this computer". The button keeps its accessible
  // name while its visible text changes to "Stopping…".
  expect(screen.getByRole('status', { name: 'Vyn is reading this computer: Reading the screen' })).toBeTruthy()
  expect(screen.getByRole('button', { name: 'Stop Vyn controlling this computer' }).textContent).toBe('Stopping…')
})

it('keeps the last steps of each chat, and a question until it is answered or closed', async () => {
  const heard: Record<string, (value: never) => void> = {}
  // Stands in for one subscription of the bridge: `heard` holds the listener under its name, and
  // the returned function removes it. An empty `heard` therefore proves that everything was
  // unsubscribed.
  const on = (name: string) => (listener: (value: never) => void) => {
    heard[name] = listener
    return () => delete heard[name]
  }
  const bridge = {
    onStatus: on('status'),
    onConsentRequested: on('consent'),
    onActionUpdated: on('action'),
    status: async () => ({ session, consent: request }),
    respondConsent: vi.fn(async () => undefined),
    stop: vi.fn(async () => Promise.reject(new Error('No answer'))),
  }
  const onError = vi.fn()
  const control = new ChatControl(bridge as never, onError)
  const end = control.start()
  await vi.waitFor(() => expect(control.get()).toMatchObject({ session, consent: { id: 'one' } }))
  // 25 steps for a limit of 24: step 1 drops out and step 2 becomes the first. The second update
  // for step 2 replaces it where it stands, so the length stays 24 and the first entry reads
  // "failed".
  for (let id = 1; id <= 25; id++) heard.action?.(update(id) as never)
  heard.action?.(update(2, { status: 'failed' }) as never)
  const steps = control.get().steps[1]
  expect([steps?.length, steps?.[0]?.action_id, steps?.[0]?.status]).toEqual([24, 2, 'failed'])
  const answered = control.decide('one', 'deny')
  // The next question arrives before the answer to "one" is through. Finishing that answer must
  // clear only the question it belongs to, not "two".
  heard.consent?.({ ...request, id: 'two' } as never)
  await answered
  expect(control.get().consent?.id).toBe('two')
  heard.consent?.(null as never)
  expect(control.get().consent).toBeNull()
  // The bridge rejects, yet `stop` itself resolves: the message goes to `onError`, and `stopping`
  // falls back to false so that the button can be used again.
  await control.stop()
  expect(onError).toHaveBeenCalledWith('No answer')
  expect(control.get().stopping).toBe(false)
  end()
  expect(Object.keys(heard)).toEqual([])
})

it('keeps a question that comes while the page still asks how things stand', async () => {
  let ask: (consent: ConsentRequest) => void = () => undefined
  const status = vi.fn(async () => ({ session: null, consent: null }))
  const bridge = {
    onStatus: () => () => undefined,
    onConsentRequested: (listener: typeof ask) => {
      ask = listener
      return () => undefined
    },
    onActionUpdated: () => () => undefined,
    status,
  }
  const control = new ChatControl(bridge as never, vi.fn())
  control.start()
  // Comes before the status answer has been taken in. That answer says `consent: null` and is
  // older than the question, so it must not wipe it out.
  ask(request)
  await status.mock.results[0]?.value
  expect(control.get().consent?.id).toBe('one')
})

it('begins the time anew with each press, and keeps clear of where the last answer was pressed', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // jsdom does no layout and would measure every button as zero, so all buttons get this place:
  // 100 wide and 32 high.
  const rect = { left: 100, right: 200, top: 400, bottom: 432 } as DOMRect
  const measured = vi.spyOn(HTMLButtonElement.prototype, 'getBoundingClientRect').mockReturnValue(rect)
  onTestFinished(() => measured.mockRestore())
  const onDecide = vi.fn(async () => undefined)
  const ask = (x: number) => {
    const lastPress = { current: { x, y: 410, at: performance.now() } }
    return render(<VynAiComputerControlConsent lastPress={lastPress} request={request} onDecide={onDecide} />)
  }
  // 300 lies beyond the right edge and its margin (200 + 16), so the dialog stays where it is. The
  // press at 150 falls within the button, and the dialog moves up by its height and both margins:
  // 32 + 2 × 16 = 64.
  const beside = ask(300)
  expect(screen.getByRole('alertdialog').style.marginTop).toBe('0px')
  beside.unmount()
  ask(150)
  expect(screen.getByRole('alertdialog').style.marginTop).toBe('-64px')
  const allow = screen.getByRole('button', { name: 'Allow once' }) as HTMLButtonElement
  // Ten presses 300 ms apart add up to 3 seconds, but each restarts the wait, so the button stays
  // disabled. Only the 800 ms without a press that follow let it run out.
  for (let click = 0; click < 10; click++) {
    fireEvent.pointerDown(document.body)
    act(() => void vi.advanceTimersByTime(300))
    expect(allow.disabled).toBe(true)
  }
  act(() => void vi.advanceTimersByTime(800))
  expect(allow.disabled).toBe(false)
  // Focusing the button doesn't restart the wait, because focus events don't bubble up to the
  // window. The event sent to the window itself does, and moves the focus back to the refusal.
  allow.focus()
  act(() => void window.dispatchEvent(new Event('focus')))
  expect([allow.disabled, document.activeElement?.textContent]).toEqual([true, "Don't allow"])
})
