import { afterEach, expect, it, vi } from 'vitest'
import type { Facts } from '../../platform/index.ts'
import type { BackgroundClarification, BackgroundPolicy } from '../../shared/assistant/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { posSession } from '../identity/scripted-sessions.ts'
import { createBackgroundAiRuntime } from './background-ai-runtime.ts'
import { ScriptedDesktop, settle } from './scripted-desktop.ts'

/**
 * Another user with the same assistant details, so only the user's id can tell the two accounts
 * apart.
 */
const other: DesktopSession = { ...posSession, user: { ...posSession.user, id: 'tomas' } }
/**
 * The same user with new tokens. This has to count as the same account.
 */
const renewed: DesktopSession = { ...posSession, token: 'next', vyn: { ...posSession.vyn, access_token: 'next' } }

/**
 * The owner 11 and the business 7 match the policy below, so an unchanged question is one that
 * should be asked.
 */
const question = (change: Partial<BackgroundClarification> = {}): BackgroundClarification => ({
  id: '00000000-0000-4000-8000-000000000001',
  owner_user_id: 11,
  business_id: 7,
  chat_id: 3,
  message_id: 4,
  revision: 1,
  state: 'pending',
  prompt: 'Which project is it for?',
  allow_custom: true,
  account_key: null,
  options: [],
  ...change,
})

/** The assistant's service. `down` fails every request; a test may hold one up. */
const createService = () => {
  const policy: BackgroundPolicy = {
    owner_user_id: 11,
    business_id: 7,
    revision: 0,
    background_enabled: false,
    background_paused: false,
    notification_policy: 'clarifications_only',
  }
  const service = {
    policy,
    questions: [] as BackgroundClarification[],
    down: false,
    answers: [] as { text: string; key: string }[],
    /** The next answer gets none itself. */
    losesAnswer: false,
    /** The next answer arrives, and the connection ends before it is confirmed. */
    losesReceipt: false,
    held: Promise.resolve(),
    changes: [] as object[],
  }
  // The hold comes first and `down` is read after it, so a test can let a request set out and fail
  // it on the way. The copy keeps later changes to the service's records out of what the runtime
  // has already received.
  const answer = async <T>(make: () => T): Promise<T> => {
    await service.held
    if (service.down) throw new Error('There is no network.')
    return structuredClone(make())
  }
  const vynAi = {
    automationSettings: () => answer(() => policy),
    saveAutomationSettings: (_session: unknown, revision: number, flags: object) =>
      answer(() => {
        // A save must name the revision it has read. The first one names 0 and leaves 1, and a
        // second that still names 0 is refused. `changes` lists accepted saves only.
        if (revision !== policy.revision) throw new Error('Somebody else was first.')
        service.changes.push(flags)
        return Object.assign(policy, flags, { revision: revision + 1 })
      }),
    pendingClarifications: () => answer(() => ({ clarifications: service.questions, next_cursor: null })),
    // An id that is no longer in the list comes back as cancelled, so emptying `questions` plays a
    // question that was settled elsewhere.
    clarification: (_session: unknown, id: string) =>
      answer(() => service.questions.find(one => one.id === id) ?? question({ id, state: 'cancelled' })),
    answerClarification: (_session: unknown, id: string, _revision: number, text: string, key: string) => {
      // Noted before the outcome is known: `answers` counts attempts, also those that fail.
      service.answers.push({ text, key })
      if (service.losesAnswer) return Promise.reject(new Error('There is no network.'))
      return answer(() => {
        // With `losesReceipt` the question is already answered when the error is thrown. With
        // `losesAnswer` it stays pending. The runtime sees a failure in both cases and has to find
        // out which it was.
        service.questions = service.questions.map(one => (one.id === id ? { ...one, state: 'answered' } : one))
        if (service.losesReceipt) throw new Error('The connection was lost.')
      })
    },
  }
  return { service, vynAi }
}

const desktops: { desktop: ScriptedDesktop; dispose: () => void }[] = []
// `splice` empties the list, so no desktop is carried into the next test. The checks come after
// `dispose` and therefore prove the teardown itself, whatever the test has left open.
afterEach(() => {
  for (const { desktop, dispose } of desktops.splice(0)) {
    dispose()
    expect(desktop.clock.waits).toEqual([])
    expect(desktop.platform.notices).toEqual([])
    expect(desktop.platform.trayIcon).toBeNull()
  }
})

/**
 * `others` stands for the features beside the questions: two flags that keep the process alive,
 * and `taken`, which names the one that claims a Windows activation.
 */
const create = (facts: Partial<Facts> = {}, session: DesktopSession | null = posSession) => {
  const { service, vynAi } = createService()
  const desktop = new ScriptedDesktop(session, vynAi, facts)
  const stopOtherAutomation = vi.fn(async () => undefined)
  const others = { alerts: false, shortcut: false, taken: '' }
  let publishOthers = () => {}
  const runtime = createBackgroundAiRuntime(desktop.page.requests, {
    ...desktop.options,
    stopOtherAutomation,
    documentNotifications: { activate: () => others.taken === 'documents' },
    voiceShortcut: {
      // A getter, so that the runtime reads the flag anew each time and a test can switch it
      // later.
      get keepsProcessAlive() {
        return others.shortcut
      },
      onStatus: () => () => true,
    },
    approvalAlerts: {
      keepsProcessAlive: () => others.alerts,
      onStatus(listener) {
        // Keeps the listener that the runtime has registered, so that a test can announce a change
        // when it likes.
        publishOthers = () => listener(null)
        return () => {}
      },
      activate: () => others.taken === 'approvals',
    },
  })
  desktops.push({ desktop, dispose: () => runtime.dispose() })
  const { ask } = desktop.page
  return {
    ...{ desktop, runtime, service, stopOtherAutomation, others, ask },
    platform: desktop.platform,
    notices: desktop.platform.notices,
    publishOthers: () => publishOthers(),
    configure: (change: object) => ask('backgroundAiConfigure', change),
    status: () => ask('backgroundAiStatus'),
  }
}

/**
 * Gives an application that is enabled and not paused, with the changes of its start already saved
 * on the service. Tests that count saves have to clear `changes` first.
 */
const start = async (facts?: Partial<Facts>) => {
  const application = create(facts)
  await application.runtime.initialize()
  await application.configure({ enabled: true, paused: false })
  await settle()
  return application
}

/**
 * Clicks an item of the tray menu by its label. Items without a label are passed over, and a label
 * that isn't there does nothing, so the caller has to check the effect.
 */
const choose = ({ platform }: Awaited<ReturnType<typeof start>>, label: string) => {
  const item = platform.trayIcon?.menu.find(one => 'label' in one && one.label === label)
  if (item && 'click' in item) item.click()
}

it('pauses here at once without a network, and on the service as soon as there is one', async () => {
  const application = await start()
  const { desktop, service, status, stopOtherAutomation } = application
  expect(await status()).toMatchObject({ state: 'active', active: true, launchAtLoginSupported: false })
  expect(desktop.keepRealtime).toHaveBeenLastCalledWith(true)
  // Keeps the save under way, so that what follows shows the local effect alone: the status is
  // already paused before any request has come back.
  let release = () => {}
  service.held = new Promise(resolve => (release = resolve))
  choose(application, 'Pause background AI')
  expect(await status()).toMatchObject({ state: 'paused', active: false })
  expect(desktop.keepRealtime).toHaveBeenLastCalledWith(false)
  expect(stopOtherAutomation).toHaveBeenCalledOnce()
  await settle()
  expect(desktop.file.content).toMatchObject({ preferences: { enabled: true, paused: true }, pausePending: true })
  // Must be set before the release, because the held request looks at it only when it goes on. It
  // then fails, and the pause stays noted as pending.
  service.down = true
  release()
  await settle()
  const message = 'Paused on this computer. The server pause will retry when connected.'
  expect(await status()).toMatchObject({ state: 'paused', message })
  expect(application.platform.trayIcon?.tooltip).toBe('Orvanta — background AI paused')
  service.down = false
  // The retry comes after thirty seconds without any event or click. Only its success clears
  // `pausePending` and the message.
  await desktop.clock.pass(30_000)
  await settle()
  expect(service.policy).toMatchObject({ background_enabled: true, background_paused: true })
  expect(desktop.file.content.pausePending).toBe(false)
  expect(await status()).not.toHaveProperty('message')
})

// The pause hangs at the service while a resume and a switch-off queue behind it. The switch-off
// overtakes the resume, which therefore resolves with the state still paused and never reaches the
// service.
it('applies changes in their order, and drops the one that a newer has overtaken', async () => {
  const { configure, service, status } = await start()
  service.changes.length = 0
  let release = () => {}
  service.held = new Promise(resolve => (release = resolve))
  const pause = configure({ paused: true })
  await settle()
  const resume = configure({ paused: false })
  const off = configure({ enabled: false })
  release()
  expect(await resume).toMatchObject({ paused: true })
  expect(await off).toMatchObject({ enabled: false, paused: true })
  await pause
  expect(await status()).toMatchObject({ state: 'off' })
  expect(service.changes.at(-1)).toEqual({ background_enabled: false, background_paused: true })
  // Even a short resume would let the work run again between two changes that both stop it.
  expect(service.changes).not.toContainEqual(expect.objectContaining({ background_paused: false }))
})

// Each row is a list of arguments, so the last one passes the array `[true]`. The rows cover an
// empty change, a wrong type, an unknown key beside a good one, and two values that aren't a
// change at all.
it.each([[{}], [{ enabled: 'yes' }], [{ enabled: true, scope: 'x' }], [null], [[true]]])(
  'refuses %j as a change',
  async change => {
    const { configure, runtime } = create()
    await runtime.initialize()
    await expect(configure(change as object)).rejects.toThrow('Choose valid background AI settings.')
  },
)

it('asks each question once for each of its revisions, and again only what was not shown', async () => {
  const { desktop, notices, platform, service, status } = await start()
  // Fails the first showing and lets later ones through to the scripted notifications.
  platform.notifications.show = vi
    .fn(platform.notifications.show)
    .mockRejectedValueOnce(new Error('The server of notifications is busy.'))
  // Of the three only the last may be asked: the first is answered already and the second belongs
  // to the owner 12. Hence one pending question below.
  service.questions = [question({ state: 'answered' }), question({ owner_user_id: 12 }), question()]
  desktop.push('completed')
  await settle()
  expect(await status()).toMatchObject({ state: 'offline', message: 'Background AI will reconnect automatically.' })
  // The tag is stored although the showing failed, and the retry must use the same one.
  const [{ tag }] = desktop.file.content.notifications
  await desktop.clock.pass(30_000)
  await settle()
  expect(await status()).toMatchObject({ state: 'active', pendingClarifications: 1 })
  expect(notices).toMatchObject([{ title: 'Vyn AI needs your answer', body: 'Which project is it for?' }])
  expect(desktop.file.content.notifications).toMatchObject([{ tag, presentedAt: desktop.clock.now() }])
  expect(desktop.log.mock.calls).toEqual([
    ['warn', 'Vyn AI could not ask its questions in the background', { name: 'Error' }],
    ['info', 'A question of Vyn AI was shown in the background', { chatId: expect.any(Number) }],
  ])

  // With the failed attempt and the good one the count stands at two. Another thirty seconds add
  // none, as this revision is known to have been shown.
  await desktop.clock.pass(30_000)
  expect(platform.notifications.show).toHaveBeenCalledTimes(2)
  // The same id with a higher revision is a new question to the user, and its notice takes the
  // place of the old one.
  service.questions = [question({ revision: 2, prompt: 'Which project, and which task?' })]
  desktop.push('progress')
  await settle()
  expect(notices.map(({ body }) => body)).toEqual(['Which project, and which task?'])
})

it('takes a question away that was answered in its chat', async () => {
  const { desktop, notices, service } = await start()
  service.questions = [question(), question({ id: '00000000-0000-4000-8000-000000000002', prompt: 'And the task?' })]
  desktop.push('completed')
  await settle()
  // Only the first question leaves the service's list. The next event makes the runtime compare,
  // and it must close that notice and leave the other.
  service.questions.shift()
  desktop.push('queued')
  await settle()
  expect(notices.map(({ body }) => body)).toEqual(['And the task?'])
})

it('sends the first answer of a notification, again under its token when need be, and no other', async () => {
  const { desktop, notices, service, status } = await start()
  service.questions = [question()]
  await desktop.clock.pass(30_000)
  await settle()
  const [notice] = notices
  // Neither a blank reply nor one with a control character is sent, and neither leaves a message
  // or uses up the notification.
  notice?.answer('  \n')
  notice?.answer('Riverside\u0007')
  await settle()
  expect(service.answers).toEqual([])
  expect(await status()).not.toHaveProperty('message')

  service.losesAnswer = true
  // Both come before the first has failed. Spaces are trimmed, and the second is not sent as
  // another answer, so one request goes out.
  notice?.answer(' Riverside ')
  notice?.answer('Riverside')
  await settle()
  service.losesAnswer = false
  expect(service.answers).toHaveLength(1)
  expect(await status()).toMatchObject({
    message: 'The reply could not be confirmed. Open Vyn AI to check this question.',
  })
  // The first answer may have arrived in spite of the error, so a different text could contradict
  // it and is held back.
  notice?.answer('Halden')
  await settle()
  expect(service.answers).toHaveLength(1)
  // The same text may go again, since its key is unchanged and the service can recognise the
  // repetition. That makes two attempts with one key.
  notice?.answer('Riverside')
  await settle()
  const [first, second] = service.answers
  expect(second).toEqual({ text: 'Riverside', key: first?.key })
  expect(notices).toEqual([])
})

it('says nothing of an answer that has arrived though nobody confirmed it', async () => {
  const { desktop, notices, service, status } = await start()
  service.questions = [question()]
  desktop.push('completed')
  await settle()
  // The service has the answer and only the confirmation is missing. The question's state there
  // settles the matter, so the user needn't be told of a failure.
  service.losesReceipt = true
  notices[0]?.answer('Riverside')
  await settle()
  expect(service.answers).toHaveLength(1)
  expect(notices).toEqual([])
  // The page would put it into the message field, and the next message would answer something else with it.
  expect(JSON.stringify(desktop.told)).not.toContain('Riverside')
  expect(await status()).not.toHaveProperty('message')
})

it('sends nothing any more once the work is paused, and keeps what was typed', async () => {
  const { ask, configure, desktop, notices, service, status } = await start()
  service.questions = [question()]
  desktop.push('completed')
  await settle()
  // Holds the reply before it is sent. The pause comes in between, and the reply must not go out
  // when the hold ends.
  let release = () => {}
  service.held = new Promise(resolve => (release = resolve))
  notices[0]?.answer('Riverside')
  await settle()
  const paused = configure({ paused: true })
  release()
  await paused
  await settle()
  expect(service.answers).toEqual([])
  // The answer isn't lost: its chat has it.
  const unsentAnswers = [{ id: expect.any(String), chatId: 3, text: 'Riverside' }]
  expect(await status()).toMatchObject({ unsentAnswers })
  const body = 'It waits in the message field of its chat: “Riverside”'
  expect(notices).toMatchObject([{ title: 'Your answer may not have arrived', body }])
  // Also while the pause is told to the service.
  await desktop.clock.pass(60_000)
  // The notice of the unsent text is shown once and not repeated over a minute, unlike a question,
  // which a pause closes.
  expect(notices).toHaveLength(1)
  notices[0]?.click()
  await settle()
  expect(await ask('backgroundAiNavigation')).toMatchObject({ chatId: 3 })

  // Going on doesn't ask the question again while its typed answer waits in the chat; the same
  // notice stays.
  await configure({ paused: false })
  await settle()
  expect(notices).toMatchObject([{ body }])
  // Once the question is gone from the service, the kept text has no use, and both it and its
  // notice are dropped.
  service.questions = []
  desktop.push('progress')
  await settle()
  expect(notices).toEqual([])
  expect(await status()).toMatchObject({ unsentAnswers: [] })
})

it('closes its questions for a pause, and asks them again when it goes on', async () => {
  const { configure, desktop, notices, service } = await start()
  service.questions = [question(), question({ id: '00000000-0000-4000-8000-000000000002', prompt: 'Closed?' })]
  desktop.push('completed')
  await settle()
  // Closed by the user, whereas the pause below closes the first one by program. Only the latter
  // may come back.
  notices[1]?.dismiss()
  const [{ tag }] = desktop.file.content.notifications
  await configure({ paused: true })
  expect(notices).toEqual([])
  await configure({ paused: false })
  await settle()
  // What the user has closed stays closed.
  expect(notices).toMatchObject([{ body: 'Which project is it for?' }])
  // Asked again under the tag it had, so the stored entry is reused and not doubled.
  expect(desktop.file.content.notifications[0].tag).toBe(tag)
  // A pause from elsewhere is one as well.
  service.policy.background_paused = true
  // The policy was changed on the service directly, and this event is what makes the runtime read
  // it.
  desktop.push('progress')
  await settle()
  expect(notices).toEqual([])
})

it('tells the service of a pause once, though something wakes it meanwhile', async () => {
  const { configure, desktop, service, status } = await start()
  service.changes.length = 0
  let release = () => {}
  service.held = new Promise(resolve => (release = resolve))
  const paused = configure({ paused: true })
  await settle()
  // A renewed session and an event both wake the service while the pause is still on its way.
  // Neither may send it a second time, so exactly one save is accepted.
  desktop.change(renewed)
  desktop.push('progress')
  release()
  await paused
  await settle()
  expect(await status()).not.toHaveProperty('message')
  expect(service.changes).toEqual([{ background_enabled: true, background_paused: true }])
})

it('opens the chat for a click, once and for its own account', async () => {
  const { ask, desktop, notices, service } = await start()
  service.questions = [question(), question({ id: '00000000-0000-4000-8000-000000000002', allow_custom: false })]
  desktop.push('completed')
  await settle()
  const target = { clarificationId: question().id, chatId: 3, messageId: 4 }
  notices[0]?.click()
  await settle()
  expect(desktop.showWindow).toHaveBeenCalledOnce()
  expect(desktop.sent).toContain('orvanta:background-ai:navigate')
  expect(await ask('backgroundAiNavigation')).toEqual(target)
  // Reading the target takes it, so a page that loads again doesn't jump to the same chat twice.
  expect(await ask('backgroundAiNavigation')).toBeNull()
  expect(notices[1]?.reply).toBeUndefined()
  // The scripted notice delivers a reply even where no field was offered, and it must not be sent
  // for a question without custom answers.
  notices[1]?.answer('text all the same')
  await settle()
  expect(service.answers).toEqual([])
  // Whatever was opened for the first account is not handed to the second.
  desktop.change(other)
  expect(await ask('backgroundAiNavigation')).toBeNull()
})

it('closes the notification of a question that was answered elsewhere', async () => {
  const { desktop, notices, service } = await start()
  service.questions = [question()]
  desktop.push('completed')
  await settle()
  // No event follows, so the runtime still believes the question open. It learns otherwise when it
  // handles the reply, and then closes the notice without sending.
  service.questions = []
  notices[0]?.answer('Riverside')
  await settle()
  expect(notices).toEqual([])
  expect(service.answers).toEqual([])
})

it('hears of every notification in one place on Windows, also before it has begun', async () => {
  const { configure, desktop, notices, others, platform, runtime, service } = await start({ os: 'windows' })
  service.questions = [question({ prompt: 'A & B <or> "C"?' })]
  desktop.push('completed')
  await settle()
  const [notice] = notices
  const tag = notice?.toast?.tag ?? ''
  expect(notice?.toast?.xml).toContain('<text>A &amp; B &lt;or&gt; &quot;C&quot;?</text>')
  // On Windows the notice carries no handlers of its own, so this click has no effect. Only the
  // activation reported through the platform counts.
  notice?.click()
  const clicked = { arguments: `type=action&action=0&tag=${tag}`, type: 'action' }
  // While another feature claims the activation, the window stays closed, though the tag would fit
  // a question.
  for (const taken of ['approvals', 'documents']) {
    others.taken = taken
    platform.happen.noticeActivated(clicked)
  }
  await settle()
  expect(desktop.showWindow).not.toHaveBeenCalled()
  others.taken = ''
  platform.happen.noticeActivated(clicked)
  await settle()
  expect(desktop.showWindow).toHaveBeenCalledOnce()

  await configure({ launchAtLogin: true })
  expect(platform.calls.startAtLogin.at(-1)).toEqual(['--orvanta-background'])
  runtime.dispose()
  // A second run on the same file: the tag stored by the first lets it find the question that the
  // old notification belongs to.
  const next = create({ os: 'windows' })
  next.desktop.file.write(desktop.file.content)
  Object.assign(next.service, { questions: service.questions })
  // The new service starts with the work disabled in its policy, so it is switched on to match the
  // file.
  next.service.policy.background_enabled = true
  next.platform.happen.noticeActivated({ arguments: `type=reply&tag=${tag}`, type: 'reply', reply: 'C' })
  await settle()
  // The reply came before `initialize` and is only kept. It goes out once the settings are read
  // and the session has been tried for.
  expect(next.service.answers).toEqual([])
  await next.runtime.initialize()
  await settle()
  expect(next.service.answers).toMatchObject([{ text: 'C' }])
})

it('stays off while its file can’t be read, and leaves the file alone', async () => {
  const { configure, desktop, runtime, status } = create()
  const { stored } = desktop.file
  const unreadable = { kind: 'unreadable', reason: 'EACCES' } as const
  // The very object is kept for comparison: `toBe` further down fails if anything was written in
  // its place, even with equal content.
  desktop.file.stored = unreadable
  await runtime.initialize()
  expect(desktop.log).toHaveBeenCalledWith('warn', expect.stringContaining('Background AI stays off'), {
    error: 'The background AI settings could not be read (EACCES).',
  })
  // A change is refused, and so is a pause, because saving would replace settings that nobody has
  // been able to read.
  await expect(configure({ enabled: true, paused: false })).rejects.toThrow('could not be read (EACCES)')
  await expect(configure({ paused: true })).rejects.toThrow('could not be read (EACCES)')
  desktop.change(null, 'logout')
  await settle()
  expect(desktop.file.stored).toBe(unreadable)
  expect(await status()).toMatchObject({ enabled: false, state: 'signed-out' })
  // As soon as the file can be read again and a session comes, the same change works without a new
  // start.
  desktop.file.stored = stored
  desktop.change(posSession)
  expect(await configure({ enabled: true, paused: false })).toMatchObject({ enabled: true, paused: false })
})

it('tells of a change that could not be saved, and goes on as before', async () => {
  const { configure, desktop, service, status } = await start()
  desktop.file.full = true
  // The switch-off fails at the disk, so `enabled` keeps its old value here and on the service.
  // The work was stopped before the saving, and that remains as a pause.
  const off = configure({ enabled: false })
  await expect(off).rejects.toThrow('The disk is full.')
  // What was stopped at once stays stopped.
  const message = 'The pause could not be saved. Keep Orvanta open and try again.'
  expect(await status()).toMatchObject({ enabled: true, paused: true, message })
  // Resuming needs the disk as well; if it can't be saved, the pause holds.
  await expect(configure({ paused: false })).rejects.toThrow('The disk is full.')
  expect(await status()).toMatchObject({ enabled: true, paused: true })
  expect(service.policy).toMatchObject({ background_enabled: true })
})

it('goes on with a renewed session, ends with its own, and begins anew for another account', async () => {
  const { configure, desktop, platform, service, status } = await start()
  desktop.change(renewed)
  await settle()
  expect(await status()).toMatchObject({ state: 'active' })
  desktop.change(null, 'expired')
  expect(await status()).toMatchObject({ state: 'signed-out', paused: true })
  // The pause reaches the service although the session has just ended, so the work doesn't run on
  // there without its user.
  await settle()
  expect(service.policy.background_paused).toBe(true)
  desktop.change(other)
  expect(await status()).toMatchObject({ enabled: false, paused: false, state: 'off' })
  expect(platform.trayIcon).toBeNull()
  const { scope } = desktop.file.content
  await configure({ enabled: true, paused: false })
  expect(desktop.file.content.scope).not.toBe(scope)
  // The file keeps the settings of one account. The second account has replaced those of the
  // first, which therefore starts as disabled when it returns.
  desktop.change(posSession)
  expect(await status()).toMatchObject({ enabled: false })
})

// The policy names the business 7. A session for 8 doesn't fit it and stays offline, while 0
// stands for no particular business and is accepted.
it.each([
  ['another business', 8, 'offline'],
  // The proof of a workspace names none.
  ['a workspace', 0, 'active'],
])('takes the policy of the account for %s', async (_whose, business_id, state) => {
  const { configure, runtime, status } = create({}, { ...posSession, vyn: { ...posSession.vyn, business_id } })
  await runtime.initialize()
  await configure({ enabled: true, paused: false })
  await settle()
  expect(await status()).toMatchObject({ state })
})

it('quits within five seconds while the service hangs, paused, and with the update that was to be installed', async () => {
  const { desktop, platform, service } = await start()
  platform.updates.script.release = { version: '2.0.0' }
  await platform.updates.check('latest')
  await platform.updates.download({ signal: new AbortController().signal, onProgress: () => undefined })
  // Never resolves, so the pause at the quit can't be confirmed and only the time limit ends the
  // wait.
  service.held = new Promise(() => {})
  let ended = false
  void platform.ended.then(() => {
    ended = true
  })
  await platform.updates.quitAndInstall({ silent: false })
  // A second quit during the hold must neither cut it short nor lose the update.
  platform.life.quit()
  await settle()
  await desktop.clock.pass(4_999)
  expect(ended).toBe(false)
  // The pause is already stored as pending, so it isn't lost when the process ends without an
  // answer from the service.
  expect(desktop.file.content).toMatchObject({ preferences: { paused: true }, pausePending: true })
  // 4,999 milliseconds were not enough; this one completes the five seconds.
  await desktop.clock.pass(1)
  await platform.ended
  expect(platform.updates).toMatchObject({ installed: '2.0.0', restarted: true })
})

it('tries for the session again until there is one or it has ended', async () => {
  // Serves only to produce a file in which the work is enabled, since without that no second
  // attempt is planned.
  const enabled = await start()
  const { desktop, runtime } = create({ arguments: ['--orvanta-background'] }, null)
  desktop.file.write(enabled.desktop.file.content)
  expect(runtime.shouldShowWindow()).toBe(false)
  await runtime.initialize()
  await settle()
  await desktop.clock.pass(60_000)
  // One attempt at the start and one after 60 seconds. With the session there, two more minutes
  // add none.
  expect(desktop.restoreSession).toHaveBeenCalledTimes(2)
  expect(runtime.keepsProcessAlive()).toBe(true)
  desktop.change(posSession)
  await desktop.clock.pass(120_000)
  expect(desktop.restoreSession).toHaveBeenCalledTimes(2)
})

it.each([
  ['alerts', 'Orvanta — approval alerts'],
  ['shortcut', 'Orvanta — voice shortcut'],
] as const)('keeps the icon for the %s alone', async (who, tooltip) => {
  const { others, platform, publishOthers, runtime } = create()
  await runtime.initialize()
  expect(platform.trayIcon).toBeNull()
  expect(runtime.keepsProcessAlive()).toBe(false)
  others[who] = true
  // The announcement comes from the alerts in both rows, which is enough, because the tray update
  // reads both flags anew.
  publishOthers()
  // The background work itself is off, so its menu item is there but can't be chosen.
  expect(platform.trayIcon).toMatchObject({
    tooltip,
    menu: [{}, { label: 'Pause background AI', enabled: false }, {}, {}],
  })
  expect(runtime.keepsProcessAlive()).toBe(true)
})
