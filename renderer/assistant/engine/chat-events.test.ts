/*
 * Plays a page against a scripted service and checks that the events of a chat count strictly by
 * version, whether they come early, twice, late or not at all. `happen` adds an event on the
 * service's side and `tell` hands one to the page, so a test makes a gap by leaving an event
 * untold. After the shared setup the next event that fits is number 5. `quiet` lets pending
 * answers settle, while `clock.pass` moves the time on which pauses between readings depend.
 */
import { expect, it } from 'vitest'
import { quiet } from '../../../main/core/manual-clock.ts'
import { held, job, message, openPage, ScriptedAssistant } from './scripted-assistant.ts'

/** Chat 1 is open at version 4; the page hears of nothing that isn't told. */
const open = async () => {
  const assistant = new ScriptedAssistant()
  assistant.addChat(1, [message(10)])
  // These come before the page opens, so it starts from version 4 and never has to apply them.
  for (let at = 0; at < 4; at++) assistant.happen(1, 'progress')
  const opened = await openPage(assistant, 1)
  assistant.loses = () => true
  const activity = () => opened.conversation.get().activityByChat.get(1)?.activity
  return { ...opened, activity }
}

it('applies events in their order, however they come', async () => {
  const { assistant, activity } = await open()
  const [fifth, sixth, seventh] = [5, 6, 7].map(step => assistant.happen(1, 'progress', { activity: `Step ${step}` }))
  if (!fifth || !sixth || !seventh) throw new Error('Nothing happened.')
  // Nothing can be read: only what comes by itself counts.
  assistant.delay = () => new Promise(() => undefined)
  // 7 is more than one ahead of 4, so it is held in `early` until 5 and 6 are in.
  assistant.tell(seventh)
  expect(activity()).not.toBe('Step 7')
  assistant.tell(fifth)
  expect(activity()).toBe('Step 5')
  // Applying 6 drains the held 7 in the same call, so 'Step 6' is never seen from outside.
  assistant.tell(sixth)
  expect(activity()).toBe('Step 7')
  assistant.tell(fifth)
  expect(activity()).toBe('Step 7')
})

it('fetches the events of a gap, and answers with nothing that is older', async () => {
  const { assistant, conversation, activity } = await open()
  // Taken at version 4. Once the chat stands at 6, `admits` refuses these rows and the list keeps
  // the row it shows.
  const stale = assistant.rows()
  assistant.happen(1, 'progress', { activity: 'Lost' })
  assistant.tell(assistant.happen(1, 'progress', { activity: 'Known' }))
  await quiet()
  expect(assistant.calls.find(({ name }) => name === 'events')?.input).toMatchObject({ afterVersion: 4, limit: 100 })
  expect(activity()).toBe('Known')
  assistant.instead.set('chats', [() => ({ chats: stale.map(row => ({ ...row, title: 'Old' })) })])
  await conversation.refreshChats()
  expect(conversation.get().chats[0]?.title).toBe('Talk 1')
})

it('takes nothing more of a chat whose events overflowed until it is realigned', async () => {
  const { assistant, activity } = await open()
  assistant.delay = () => new Promise(() => undefined)
  const lost = assistant.happen(1, 'progress', { activity: 'Lost' })
  // 'Lost' is version 5, so these are 6 to 105 and fill the 100 places for early events. The next
  // one, 106, finds no room: all held events are dropped and the chat counts as overflowed.
  for (let at = 0; at < 100; at++) assistant.tell(assistant.happen(1, 'progress'))
  const last = assistant.happen(1, 'progress', { activity: 'Last' })
  assistant.tell(last)
  // By its number 5 would follow 4 directly, so the version alone doesn't keep it out.
  assistant.tell(lost)
  expect(activity()).not.toBe('Lost')
})

it('reads the reply of which only the list of chats knows', async () => {
  const { assistant, conversation, bodies } = await open()
  assistant.write(1, 'vyn', { body: 'Done' })
  // Nobody tells the page of this event. The row in the list is ahead of version 4, and that alone
  // must lead to the reading of the messages.
  assistant.happen(1, 'completed')
  await conversation.refreshChats()
  await quiet()
  expect(bodies().at(-1)).toBe('Done')
  // It knows nothing more: then nothing is read for it.
  const reads = assistant.count('messages')
  await conversation.refreshChats()
  await quiet()
  expect(assistant.count('messages')).toBe(reads)
})

it('tells once that a chat can’t be brought up to date, not with each further event', async () => {
  const { assistant, conversation } = await open()
  const gone = () => new Error('Gone')
  for (const name of ['events', 'chats', 'messages'] as const)
    assistant.instead.set(
      name,
      Array.from({ length: 9 }, () => gone),
    )
  assistant.happen(1, 'progress')
  assistant.tell(assistant.happen(1, 'progress'))
  await quiet()
  expect(conversation.get().error).toBe('Gone')
  // Cleared so that a second report of the same failure would show.
  conversation.change({ error: '' })
  assistant.tell(assistant.happen(1, 'progress'))
  await quiet()
  expect(conversation.get().error).toBe('')
})

it('takes a chat over as it is when its events can’t be had', async () => {
  const { assistant, conversation } = await open()
  // With no events to be had, `admits` takes over the version of the answer itself. The next event
  // then follows that version without a gap.
  assistant.instead.set(
    'events',
    Array.from({ length: 9 }, () => () => new Error('Gone')),
  )
  assistant.happen(1, 'progress')
  assistant.write(1, 'vyn', { body: 'Done' })
  assistant.tell(assistant.happen(1, 'completed'))
  await quiet()
  expect(conversation.get().activityByChat.size).toBe(0)
  expect(conversation.get().messages.at(-1)?.body).toBe('Done')
  expect(conversation.get().error).toBe('')
  // From here on its events count again.
  assistant.tell(assistant.happen(1, 'claimed', { activity: 'Again' }))
  expect(conversation.get().activityByChat.get(1)?.activity).toBe('Again')
})

it('waits longer each time for a service that doesn’t know yet what came before an event', async () => {
  const { assistant, conversation, activity, clock, stop } = await open()
  const early = assistant.happen(1, 'progress', { activity: 'Early' })
  const { events } = assistant.chat(1)
  // It has told of the event, and everything that can be asked still stands before it.
  const missing = events.splice(4)
  const asked = () => assistant.count('events')
  // Sent as version 6, so 5 is missing. The service still stands at 4 and its empty answer is a
  // valid one: the reading succeeds, but an early event is left, so another is planned.
  assistant.tell({ ...early, version: 6 })
  await quiet()
  expect(asked()).toBe(1)
  await clock.pass(249)
  expect(asked()).toBe(1)
  // The pause is 250 ms times 2 to the power of the tries so far: 250 at first, then 500.
  await clock.pass(1)
  expect(asked()).toBe(2)
  await clock.pass(499)
  expect(asked()).toBe(2)
  events.push(...missing)
  await clock.pass(1)
  await quiet()
  expect(activity()).toBe('Early')
  expect(conversation.get().error).toBe('')
  await clock.pass(120_000)
  // The third reading brought 5, which drained the held 6. With nothing early left, no further
  // reading is planned.
  expect(asked()).toBe(3)
  stop()
  expect(clock.waits).toEqual([])
})

it('gives up what stays missing, but asks again about what is missing later', async () => {
  const { assistant, activity, clock } = await open()
  const { events } = assistant.chat(1)
  const asked = () => assistant.count('events')
  /** The second of two events comes first, and the service can't be asked for them yet. */
  const tellEarly = () => {
    const [missing, early] = ['Missing', 'Early'].map(told => assistant.happen(1, 'progress', { activity: told }))
    if (early) assistant.tell(early)
    return { missing, written: events.splice(-2) }
  }
  const { missing, written } = tellEarly()
  await clock.pass(120_000)
  // One reading at once and eight later ones. Their pauses run from 250 to 32_000 ms and add up to
  // 63_750, well within the time passed.
  expect(asked()).toBe(9)
  events.push(...written)
  if (missing) assistant.tell(missing)
  expect(activity()).toBe('Early')
  // The earlier gap is closed, so `early` is empty and `buffer` sets the count of tries back to 0.
  // That allows nine more readings, 18 in all.
  tellEarly()
  await clock.pass(120_000)
  expect(asked()).toBe(18)
})

it('begins anew from a snapshot when the service has forgotten the events', async () => {
  const { assistant, conversation } = await open()
  assistant.happen(1, 'progress')
  // Messages never arrive, so the new state can't have come from reading them.
  assistant.delay = name => (name === 'messages' ? new Promise(() => undefined) : quiet())
  const snapshot = {
    chat_id: 1,
    event_version: 6,
    working: true,
    work_state: 'working',
    status: 'running',
    progress: 40,
    execution_id: null,
    execution_state: 'running',
    execution_queued_at: null,
    last_activity_at: null,
  }
  assistant.instead.set('events', [
    () => ({ chat_id: 1, current_version: 6, reset_required: true, snapshot, events: [] }),
  ])
  assistant.tell(assistant.happen(1, 'progress'))
  // Answers are themselves delayed by `quiet`, so one round isn't enough for them to get through.
  for (let at = 0; at < 5; at++) await quiet()
  // The snapshot's `work_state` is shown, not its status 'running'.
  expect(conversation.get().activityByChat.get(1)).toMatchObject({ status: 'working', progress: 40 })
})

it('only reads the list for chats that it doesn’t follow, and follows the first fifty', async () => {
  const assistant = new ScriptedAssistant()
  for (let id = 60; id > 0; id--) assistant.addChat(id)
  const { conversation } = await openPage(assistant)
  assistant.delay = () => new Promise(() => undefined)
  const followed = Array.from({ length: 60 }, (_, at) => at + 1).filter(id => {
    assistant.happen(id, 'claimed')
    return conversation.get().activityByChat.has(id)
  })
  expect(followed).toEqual(Array.from({ length: 50 }, (_, at) => at + 1))
  // One reading for the opening and one for the ten chats that aren't followed: while a reading is
  // under way, `refresh` hands out the same promise.
  expect(assistant.count('chats')).toBe(2)
})

it('looks a few times for what the service hasn’t written yet, and then waits for news', async () => {
  const { assistant, clock } = await open()
  const before = assistant.count('messages')
  const event = assistant.happen(1, 'completed')
  // The chat already stands at 5, so an answer at version 4 is refused each time it comes.
  const behind = () => ({
    chat: { id: 1, title: 'T', status: 'working', working: true, progress: 0, event_version: 4 },
    messages: [],
  })
  assistant.instead.set(
    'messages',
    Array.from({ length: 50 }, () => behind),
  )
  assistant.tell(event)
  await quiet()
  expect(assistant.count('messages') - before).toBe(3)
  await clock.pass(250)
  expect(assistant.count('messages') - before).toBe(4)
  await clock.pass(60_000)
  expect(assistant.count('messages') - before).toBe(4)
  assistant.tell(assistant.happen(1, 'progress'))
  await quiet()
  // Further news starts a new round of three at once, on top of the four before.
  expect(assistant.count('messages') - before).toBe(7)
})

it('comes to rest although each reading of the list brings a snapshot of it', async () => {
  const { assistant, conversation } = await open()
  assistant.loses = () => false
  assistant.happen(1, 'completed')
  const { chats } = assistant.service
  assistant.service.chats = async () => {
    const answer = await chats()
    // Comes after the answer is handed over. If each snapshot led to another reading, the two
    // would keep each other going forever.
    setImmediate(() => assistant.reconcile())
    return answer
  }
  await conversation.refreshChats()
  for (let at = 0; at < 20; at++) await quiet()
  const asked = assistant.calls.length
  for (let at = 0; at < 20; at++) await quiet()
  expect(assistant.calls.length).toBe(asked)
})

it('drops the answers of a pull that a newer one has overtaken or that the user has left', async () => {
  const { assistant, conversation, bodies } = await open()
  assistant.addChat(2, [message(20)])
  const answer = held()
  assistant.delay = async name => name === 'messages' && answer.wait
  assistant.write(1, 'vyn', { body: 'For chat 1' })
  assistant.tell(assistant.happen(1, 'completed'))
  await quiet()
  // Not awaited, since the messages of chat 2 are held back by the same `answer` until it is
  // released.
  void conversation.openChat(2)
  answer.release()
  await quiet()
  expect(bodies()).toEqual(['Message 20'])
})

it('keeps a working chat that the list doesn’t know yet, and forgets one that is gone', async () => {
  const { assistant, conversation } = await open()
  assistant.addChat(2)
  await conversation.refreshChats()
  assistant.tell(assistant.happen(2, 'claimed'))
  assistant.tell(assistant.happen(1, 'claimed', { title: 'Talk 1 goes on' }))
  assistant.delay = name => (name === 'messages' ? new Promise(() => undefined) : quiet())
  assistant.instead.set('chats', [() => ({ chats: [] })])
  await conversation.refreshChats()
  // Chat 1 is open, so it stays followed, and its activity gives it a row with the title from the
  // event. Chat 2 is neither open nor listed, so it goes although it was working.
  expect(conversation.get().chats.map(({ id, title }) => [id, title])).toEqual([[1, 'Talk 1 goes on']])
})

it('keeps the newest news of each job, asks for those that fell silent, and tells of new ones', async () => {
  const { assistant, conversation, page, clock } = await open()
  assistant.loses = () => false
  assistant.happen(1, 'job', { job: job(1) })
  // Older than the news held of job 1, so it neither changes the title nor counts as a new start.
  assistant.happen(1, 'job', { job: job(1, { title: 'Older', updated_at: '2026-03-02T07:00:00Z' }) })
  expect(conversation.get().jobs.map(({ title }) => title)).toEqual(['Job 1'])
  expect(page.onJobStarted).toHaveBeenCalledTimes(1)
  assistant.jobs = [job(1, { status: 'finished', updated_at: '2026-03-02T09:00:00Z' }), job(2, { chat_id: 2 })]
  await clock.pass(60_000)
  expect(conversation.get().jobs.map(({ id, status }) => [id, status])).toEqual([
    [1, 'finished'],
    [2, 'running'],
  ])
  // Only job 2 is new here; the end of job 1 isn't told as a start.
  expect(page.onJobStarted).toHaveBeenCalledTimes(2)
  // The plain `job(1)` is older than the finished one, so it can't set the job running again.
  conversation.applyJobs([job(1)])
  expect(conversation.get().jobs[0]?.status).toBe('finished')
  await conversation.cancelJob(2)
  assistant.jobs = []
  const asked = assistant.count('jobs')
  await clock.pass(300_000)
  // Job 1 is finished and job 2 cancelled, so five minutes of silence lead to no question.
  expect(assistant.count('jobs')).toBe(asked)
})
