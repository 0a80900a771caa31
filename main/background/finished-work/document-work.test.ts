/*
 * Drives the notifications through a scripted desktop with its own clock, so that waits of a
 * minute pass at once. A small in-memory list of works plays the server and is read page by page.
 * The tests follow completions from poll to notification, click and navigation, including retries,
 * changed rights and a restart. After each test the runtime is disposed and must leave no timer
 * and no notification.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { Facts } from '../../../platform/index.ts'
import type { VynAiDocumentCompletions, VynAiDocumentWork } from '../../../shared/assistant/index.ts'
import {
  type DesktopSession,
  documentNotificationAuthorization,
  documentNotificationScope,
} from '../../identity/index.ts'
import { posSession, siteSession } from '../../identity/scripted-sessions.ts'
import { ScriptedDesktop, settle } from '../scripted-desktop.ts'
import { documentActivation, documentCompletionToast } from './document-toast.ts'
import { createDocumentWorkNotifications } from './document-work-notifications.ts'

/**
 * The enterprise source on an ERPNext site is what gives this session a scope; siteSession alone
 * has none.
 */
const session: DesktopSession = { ...siteSession, vyn: { ...posSession.vyn, source: 'enterprise' } }
/**
 * The same account with another role: its scope stays, its authorization differs.
 */
const promoted: DesktopSession = { ...session, roles: ['Accounts Manager'] }

const document = (name: string, company = 'Acme') => ({
  ...{ provider: 'erpnext', doctype: 'Sales Invoice', name, company },
  modified: '2026-03-02 08:00:00',
})
/**
 * The number becomes the last digit of the id: work 2 with two documents ends in 2 and says
 * "Prepared 2 documents."
 */
const work = (iteration: number, ...documents: ReturnType<typeof document>[]): VynAiDocumentWork => ({
  iteration_id: `00000000-0000-4000-8000-00000000000${iteration}`,
  state: 'completed',
  summary: `Prepared ${documents.length} documents.`,
  documents: documents as VynAiDocumentWork['documents'],
  can_give_feedback: true,
})
const one = work(1, document('INV 1'))
const several = work(2, document('INV-2'), document('INV-3'))
/**
 * Its company isn't among those of the session, so following it must fail.
 */
const foreign = work(3, document('INV-4', 'Elsewhere'))

const stops: (() => void)[] = []
afterEach(() => {
  // Splice empties the list while handing it over, so a runtime isn't stopped again after the next
  // test.
  for (const stop of stops.splice(0)) stop()
})

const create = (facts: Partial<Facts> = {}, signedIn: DesktopSession = session) => {
  const works = [one, several, foreign]
  // Pages hold two works. After '0' come '1' and '2' with next_cursor '2'; after '2' comes '3'
  // with null, as 3 is not below the 3 works there are.
  const documentCompletions = vi.fn(async (_session: unknown, after: string): Promise<VynAiDocumentCompletions> => {
    const rest = works.map((document_work, at) => ({ chat_id: 5, cursor: `${at + 1}`, document_work }))
    const completions = rest.filter(({ cursor }) => Number(cursor) > Number(after)).slice(0, 2)
    const last = completions.at(-1)?.cursor
    return { completions, next_cursor: last && Number(last) < works.length ? last : null }
  })
  const documentWork = async (_session: unknown, { iterationId }: { iterationId: string }) =>
    works.find(({ iteration_id }) => iteration_id === iterationId) ?? one
  const desktop = new ScriptedDesktop(signedIn, { documentCompletions, documentWork }, facts)
  const runtime = createDocumentWorkNotifications(desktop.page.requests, desktop.options)
  // Disposing is checked in each test that calls create: waiting timers and standing notifications
  // must both be gone.
  stops.push(() => {
    runtime.dispose()
    expect(desktop.clock.waits).toEqual([])
    expect(desktop.platform.notices).toEqual([])
  })
  // Passing time only fires the timers; settle then lets the promises they started run on.
  const pass = async (time: number) => {
    await desktop.clock.pass(time)
    await settle()
  }
  // Reads the saved file, not the poller's memory, so it shows what would survive a restart.
  const cursor = () => Object.values<{ cursor: string }>(desktop.file.content?.accounts ?? {})[0]?.cursor
  return { cursor, desktop, documentCompletions, notices: desktop.platform.notices, pass, runtime, works }
}

it('tells of each completion once, page by page, and of later ones as they come', async () => {
  const { cursor, desktop, documentCompletions, notices, pass, runtime, works } = create()
  await runtime.initialize()
  // The first poll comes 250 ms after loading and brings the first page of two.
  await pass(250)
  expect(notices.map(({ body }) => body)).toEqual([one.summary, several.summary])
  // The first page named a next one, so the poller woke itself after another 250 ms instead of a
  // minute.
  await pass(250)
  expect(notices).toHaveLength(3)
  expect(cursor()).toBe('3')
  works.push(work(4, document('INV-5')))
  // This type doesn't wake the poller, so the fourth work stays untold although it is already in
  // the list.
  desktop.push('progress')
  await pass(250)
  expect(notices).toHaveLength(3)
  desktop.push('document_work')
  await pass(250)
  expect(notices).toHaveLength(4)
  // After an idle minute the poll asks from '4', the place of the last one shown.
  await pass(60_000)
  expect(documentCompletions.mock.lastCall?.[1]).toBe('4')
})

it('tells again, under the same name, of what the system has not shown', async () => {
  const { cursor, desktop, notices, pass, runtime } = create({ os: 'windows' })
  const { notifications } = desktop.platform
  const show = notifications.show
  const asked: (string | undefined)[] = []
  notifications.show = async ({ toast }) => {
    asked.push(toast?.tag)
    // A promise that doesn't settle leaves the decision to the board's own limit of ten seconds.
    return new Promise(() => {})
  }
  await runtime.initialize()
  // 250 ms until the poll plus 10,000 ms of waiting for the system. The binding is saved by then,
  // but the cursor still stands at '0'.
  await pass(10_250)
  expect(cursor()).toBe('0')
  expect(desktop.log).toHaveBeenCalledWith('warn', 'Document completion notifications will retry', {
    error: 'The completion notification could not be confirmed.',
  })
  notifications.show = show
  // The failed poll set the idle wait, so the retry comes a minute later and gets through the
  // first page.
  await pass(60_000)
  expect(cursor()).toBe('2')
  // The second attempt finds the saved binding and reuses its tag.
  expect(notices[0]?.toast?.tag).toBe(asked[0])
})

it('goes past what nobody could be told of where there are no notifications', async () => {
  const { cursor, desktop, notices, pass, runtime } = create()
  desktop.platform.script.notifications = false
  await runtime.initialize()
  // Two polls of 250 ms cover all three works; without notifications each one counts as told.
  await pass(500)
  expect(cursor()).toBe('3')
  desktop.platform.script.notifications = true
  // Turning notifications on later brings nothing back, because the cursor has already passed the
  // three.
  await pass(60_000)
  expect(notices).toEqual([])
})

it('leads to the one document, or to the chat', async () => {
  const { desktop, notices, pass, runtime } = create()
  const { ask } = desktop.page
  await runtime.initialize()
  await pass(500)
  const [single, batch, elsewhere] = notices
  // One document of a known company opens on the site, without raising the window.
  single?.click()
  await settle()
  expect(desktop.platform.calls.openUrl).toEqual(['https://acme.test/app/sales-invoice/INV%201'])
  expect(desktop.showWindow).not.toHaveBeenCalled()
  // Two documents can't be opened as one, so the page is sent an event and fetches the target.
  batch?.click()
  await settle()
  expect(desktop.sent).toEqual(['orvanta:vyn-ai:document-work:navigate'])
  expect(await ask('vynAiDocumentNavigation')).toEqual({ chatId: 5, iterationId: several.iteration_id })
  // The target was handed out by the first request, so the second gets null.
  expect(await ask('vynAiDocumentNavigation')).toBeNull()
  expect(single?.button).toBe('Give feedback')
  // Feedback leads to the chat even though this work has a single document.
  single?.press()
  await settle()
  expect(await ask('vynAiDocumentNavigation')).toMatchObject({ iterationId: one.iteration_id })

  // The clicks above have raised the window already; clearing them lets the count below speak for
  // this click alone.
  desktop.showWindow.mockClear()
  elsewhere?.click()
  await settle()
  expect(desktop.showWindow).toHaveBeenCalledOnce()
  expect(desktop.log).toHaveBeenCalledWith('warn', 'Document notification needs a fresh review in the chat', {
    error: 'This document is no longer available to this account.',
  })
  // Still the one address from the first click: the foreign document was stopped before anything
  // opened.
  expect(desktop.platform.calls.openUrl).toHaveLength(1)
})

it('takes back what was shown and opened once other rights hold', async () => {
  const { desktop, notices, pass, runtime } = create()
  await runtime.initialize()
  await pass(500)
  const [, batch] = notices
  // Leaves a target waiting that was opened under the old rights and isn't fetched before they
  // change.
  batch?.click()
  await settle()
  desktop.change(promoted)
  expect(notices).toEqual([])
  expect(await desktop.page.ask('vynAiDocumentNavigation')).toBeNull()
  // The scope is the same under the new role, so its saved cursor holds and nothing is told twice.
  await pass(60_000)
  expect(notices).toEqual([])
})

it('opens what an earlier start has shown on Windows, once it has begun', async () => {
  const before = create({ os: 'windows' })
  await before.runtime.initialize()
  await before.pass(250)
  const { desktop, runtime } = create({ os: 'windows' })
  // The second runtime takes over the first one's file, as after a restart, before it is
  // initialized.
  desktop.file.write(before.desktop.file.content)
  const tag = before.notices[0]?.toast?.tag
  // The answer is true at once, although the click itself waits until the data is loaded.
  expect(runtime.activate({ arguments: `orvanta-document-work=${tag}&action=review` })).toBe(true)
  await settle()
  expect(desktop.platform.calls.openUrl).toEqual([])
  await runtime.initialize()
  await settle()
  expect(desktop.platform.calls.openUrl).toHaveLength(1)
})

it('asks for nothing without access to a workspace’s documents', async () => {
  const { documentCompletions, pass, runtime } = create({}, posSession)
  await runtime.initialize()
  // Without a scope a poll returns before setting another timer, so two idle minutes pass without
  // a request.
  await pass(120_000)
  expect(documentCompletions).not.toHaveBeenCalled()
})

it('tells an account from its rights', () => {
  const rights = documentNotificationAuthorization(session)
  // A new token, a final slash and repeated or reordered permissions don't count as other rights.
  const same = { ...session, token: 'new', siteUrl: 'https://acme.test/', permissions: ['sales', 'dashboard', 'sales'] }
  expect(documentNotificationAuthorization(same)).toBe(rights)
  const others: Partial<DesktopSession>[] = [
    { roles: ['x'] },
    { companies: [] },
    { deviceId: 'x' },
    { permissions: [] },
  ]
  // Each of these moves the authorization but not the scope, so the place in the list is kept when
  // rights change.
  for (const change of others) {
    expect(documentNotificationAuthorization({ ...session, ...change })).not.toBe(rights)
    expect(documentNotificationScope({ ...session, ...change })).toBe(documentNotificationScope(session))
  }
  expect(documentNotificationScope(siteSession)).toBeNull()
})

const tag = '0123456789abcdef0123456789abcdef'
// The whole string has to match: an unknown action, capitals in the tag or text in front give
// null.
it.each([
  [`orvanta-document-work=${tag}&action=feedback`, { tag, action: 'feedback' }],
  [`orvanta-document-work=${tag}&action=delete`, null],
  [`orvanta-document-work=${tag.toUpperCase()}&action=review`, null],
  [`x orvanta-document-work=${tag}&action=review`, null],
])('reads the activation %j', (given, activation) => {
  expect(documentActivation({ arguments: given })).toEqual(activation)
})

it('writes a completion as Windows reads it', () => {
  // Both the summary and the launch string must arrive escaped, or the ampersands would break the
  // XML.
  const xml = documentCompletionToast(tag, { ...several, summary: 'A & "B"' })
  expect(xml).toContain(`<toast launch="orvanta-document-work=${tag}&amp;action=review">`)
  expect(xml).toContain('<text>A &amp; &quot;B&quot;</text>')
  expect(xml).toContain('content="Review documents"')
  expect(documentCompletionToast(tag, one)).toContain('content="Open document"')
  expect(() => documentCompletionToast('x', one)).toThrow('Invalid document notification identity.')
})
