/*
 * Drives the assistant from the outside, through scripted desks that send messages, call routes
 * and gather the pushed frames. One set of services is started for all tests and kept in
 * `services`; its switches are reset before each test, and the desks are closed after it. A test
 * mostly asks something, waits until the chat has settled, and compares reply, events and records
 * with `services.book`. Several tests count the drafts in that book exactly, so they depend on
 * starting without drafts from an earlier test.
 */
import { createHash, randomUUID } from 'node:crypto'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { dashboardFigures } from '../business/index.ts'
import { type Services, startServices } from '../index.ts'
import { Desk, type Json } from './scripted-desk.ts'
import { offered } from './skills/index.ts'

/**
 * Fixed, so that spoken dates have one meaning: “February” becomes 2026-02-01 to 2026-02-28, and a
 * term of 45 days from here ends on 2026-04-26.
 */
const today = '2026-03-12'
let services: Services
let unroute: () => void

beforeAll(async () => {
  services = await startServices({ today })
  unroute = services.route()
})
// Takes the setup apart in reverse: the routing ends while the services it leads to are still
// running.
afterAll(async () => {
  unroute()
  await services.stop()
})
// As a hook it runs after a failed test too, so the sockets of one test don't reach into the next.
afterEach(() => Desk.closeAll())
// The reset has to come first, or it could undo the pace set after it. Delays are multiplied by
// the pace, so 0 makes the assistant work without waiting.
beforeEach(() => {
  services.switches.reset()
  services.switches.setAssistant({ pace: 0 })
})

it('answers with the figures of the books, told by numbered events and a stream', async () => {
  const desk = await Desk.atPos(services)
  await desk.connect()
  const reply = await desk.ask('What profit did we make in February?')
  // The expected profit is computed from the same book instead of written down, so the test
  // survives a change of the sample figures. Both days belong to the period.
  const { netProfit } = dashboardFigures(services.book, { from: '2026-02-01', to: '2026-02-28' })
  expect(reply.body).toContain(`**AED ${netProfit.toLocaleString('en-US', { minimumFractionDigits: 2 })}**`)

  // Events come over the socket, apart from the reply that `ask` reads, so the last of them may
  // still be on its way here.
  await expect.poll(() => desk.of('vyn-ai.event').at(-1)?.type).toBe('completed')
  const events = desk.of('vyn-ai.event')
  // Versions must run 1, 2, 3 and so on: the event at index 0 has version 1. A gap, a repeat or a
  // swap each breaks the equality.
  expect(events.map(({ version }) => version)).toEqual(events.map((_, at) => at + 1))
  expect(events.slice(0, 4).map(({ type }) => type)).toEqual(['queued', 'claimed', 'started', 'progress'])
  const stream = desk.of('vyn-ai.stream')
  expect(stream.map(({ sequence }) => sequence)).toEqual(stream.map((_, at) => at + 1))
  expect([stream[0].kind, stream.at(-1).kind]).toEqual(['reset', 'end'])
  // The pieces in their order must make up the very text of the kept reply. A lost or doubled
  // piece would show here, even with correct sequence numbers.
  const written = stream.filter(({ kind }) => kind === 'answer_delta').map(({ text }) => text)
  expect(written.join('')).toBe(reply.body)
  expect(stream.at(-1).activity_snapshot).toEqual(reply.activity_snapshot)
})

// The list is read while the tests are being collected, so a newly offered prompt gets its test
// without a change here.
it.each(offered.map(({ prompt }) => prompt))('brings what it offers to an end: “%s”', async prompt => {
  const desk = await Desk.atWorkspace(services)
  let reply = await desk.ask(prompt)
  // Answers each question with its first option until a reply asks nothing more. The counter is 0
  // at the first question and 3 at the fourth; a fifth would find it at 4 and fail, which keeps an
  // endless round of questions from hanging the test.
  for (let questions = 0; reply.question; questions++) {
    expect(questions).toBeLessThan(4)
    const { prompt: asked, options } = reply.question
    // A question may quote what the owner wrote, but not these bare words, which are no name of
    // anybody.
    expect(asked).not.toMatch(/“(has|customer)”/)
    expect(options).not.toEqual([])
    reply = await desk.ask(options[0].label, { chat_id: reply.chat })
  }
  // An excuse or an empty result is an end as well, so it is ruled out by its wording. The sample
  // books must therefore hold something for each offer to work on.
  expect(reply.body).not.toMatch(/can’t|couldn’t|found no|everything already|owes us nothing/)
})

// “Cash” stands in the first and the last question, and “how many” in the last two, so neither
// decides alone whether money or stock is meant.
it.each([
  ['How much cash do we have?', /^We have \*\*AED /],
  ['How many milk pans do we have?', /\*\* in stock/],
  ['How many cash boxes do we have?', /cash boxes/],
])('tells money from goods: “%s”', async (question, answer) => {
  const desk = await Desk.atPos(services)
  expect((await desk.ask(question)).body).toMatch(answer)
})

it('takes a send once, however often it comes', async () => {
  const desk = await Desk.atPos(services)
  const key = randomUUID()
  // The first send fails for its sender, who can't know whether it was taken. Repeating it with
  // the same key has to lead to one message in either case.
  services.switches.fault({ path: '/vyn-ai/chats/messages', drop: 'after' })
  await expect(desk.send('How are sales?', {}, key)).rejects.toThrow()
  const { data } = await desk.send('How are sales?', {}, key)
  expect((await desk.send('How are sales?', {}, key)).data).toEqual(data)
  // A key stands for one body. With another text it is refused, since returning the earlier result
  // would hide that the new question wasn't taken.
  expect((await desk.send('And expenses?', {}, key)).error.code).toBe('IDEMPOTENCY_KEY_REUSED')
  // Three sends of the same text leave one question and one reply. The title is taken from the
  // first line of the message, which is why the chat can be found by it below.
  const { messages } = await desk.settled(data.chat_id)
  expect(messages.map(({ role }: Json) => role)).toEqual(['owner', 'vyn'])
  expect((await desk.get('/chats')).chats.filter(({ title }: Json) => title === 'How are sales?')).toHaveLength(1)
})

it('writes the e-mail for an invoice to whom it is for', async () => {
  const desk = await Desk.atPos(services)
  // A draft is passed over, so the e-mail is about an invoice that has been issued.
  const sale = services.book.sales.find(({ draft, companyId }) => !draft && companyId === 1)
  const name = services.book.contactName(sale?.customerId ?? 0)
  const { body } = await desk.ask(`Email invoice ${sale?.key} to ${name}`)
  expect(body).toContain(`**Subject:** Invoice ${sale?.key}\n\nDear ${name},`)
})

describe('a draft invoice', () => {
  // A function, because `services` isn't set yet when the tests are collected, and because the
  // drafts change within a test. The remark tells the assistant's drafts from the sales that were
  // there before.
  const drafted = () => services.book.sales.filter(({ remarks }) => remarks === 'Drafted by Vyn AI')

  it('is asked about until it is clear, and goes again with its reply', async () => {
    const desk = await Desk.atPos(services)
    const names = services.book.contacts.filter(({ kind, companyId }) => kind === 'customer' && companyId === 1)
    const first = names.map(({ displayName }) => displayName.split(' ')[0] ?? '')
    // Finds a first name that two customers share: `indexOf` gives the first place of a name, so a
    // later place differs from it. With A, B, A the third has index 2 but `indexOf` 0, and A is
    // taken. Such a name can't settle who is meant, which forces the question.
    const shared = first.find((name, at) => first.indexOf(name) !== at) ?? ''
    const { chat, question } = await desk.ask(`Draft an invoice for ${shared}: 3 milk pans`)
    expect(question.options.length).toBeGreaterThan(1)
    const [{ label }] = question.options
    const reply = await desk.ask(label, { chat_id: chat })
    expect(reply.body).toContain(label)
    expect(drafted()).toMatchObject([{ draft: true, lines: [{ quantity: 3 }] }])

    // Rolling back takes the reply and its draft away before the message is worked on again with
    // the guidance. So there is one draft afterwards and not two, and its number differs from the
    // one named in the old reply.
    const retry = { mode: 'rollback_and_retry', guidance: 'Only 2 of them' }
    const { data } = await desk.call('POST', `/vyn-ai/chats/${chat}/messages/${reply.id}/retry`, retry)
    expect(data).toMatchObject({ chat_id: chat, superseded: 1 })
    await desk.settled(chat)
    expect(drafted()).toHaveLength(1)
    expect(drafted()[0]?.key).not.toBe(reply.body.match(/SINV-[\d-]+/)[0])
  })

  // The same request by two people in two modes. The expected number of drafts follows from the
  // mode: one in auto, none in read-only, where the reply names the mode instead.
  it.each([
    ['mara', 'read-only', 'Read Only'],
    ['tomas', 'auto', 'drafted'],
  ])('for %s in %s', async (who, permission_mode, said) => {
    const desk = await Desk.atPos(services, who)
    const customer = services.book.contacts.find(({ kind, companyId }) => kind === 'customer' && companyId === 1)
    const reply = await desk.ask(`Draft an invoice for ${customer?.displayName} with a milk pan`, { permission_mode })
    expect(reply.body).toContain(said)
    expect(drafted()).toHaveLength(permission_mode === 'auto' ? 1 : 0)
  })
})

it('serves a workspace under an identity of its own, and keeps its chats apart', async () => {
  const [desk, pos] = [await Desk.atWorkspace(services), await Desk.atPos(services)]
  const found = await desk.connect()
  expect(found).toMatchObject({ event: 'vyn-ai.event', channel: found.vyn_ai_channel })
  // The same service reached in two ways gives two owners, whose chats and events must not mix;
  // the last two checks of this test rest on that.
  expect(found.business_id).not.toBe((await pos.connect()).business_id)
  const customer = services.book.contacts.find(({ kind, companyId }) => kind === 'customer' && companyId === 1)
  const reply = await desk.ask(`Draft an invoice for ${customer?.displayName}: 1 milk pan`)
  expect(reply.document_work.documents).toMatchObject([{ doctype: 'Sales Invoice' }])
  const { completions } = await desk.get('/document-work/completions?after=0')
  expect(completions).toMatchObject([{ chat_id: reply.chat, document_work: reply.document_work }])
  const work = `/vyn-ai/chats/${reply.chat}/document-work/${reply.document_work.iteration_id}`
  // One value serves both as the token in the body and as the idempotency key of the call.
  const key = randomUUID()
  const feedback = await desk.call('POST', `${work}/feedback`, { message: '5 milk pans', client_token: key }, key)
  // Reading starts after the feedback message, so the first message found is the reply to it.
  const { messages } = await desk.settled(reply.chat, feedback.data.message_id)
  // The `s` flag lets the dot run across line breaks, since the table with the new quantity stands
  // below the opening sentence.
  expect(messages[0].body).toMatch(/^I changed .*\| Milk pan \| 5 \|/s)
  // A foreign chat is answered like one that doesn't exist. The other desk has been connected all
  // along, so its empty list of events shows that nothing was pushed to it either.
  expect((await pos.call('GET', `/vyn-ai/chats/${reply.chat}`)).status).toBe(404)
  expect(pos.of('vyn-ai.event')).toEqual([])
})

it('asks its questions also where no chat is open, and takes the answer from there', async () => {
  const desk = await Desk.atPos(services)
  // Read anew at each call, because the test follows how the open questions change.
  const pending = async () => (await desk.get('/clarifications?status=pending&limit=50')).clarifications
  const { chat, id: message_id } = await desk.ask('Draft an invoice')
  const [asked] = await pending()
  expect(asked).toMatchObject({ chat_id: chat, message_id, state: 'pending', prompt: 'Who is the invoice for?' })
  const path = `/vyn-ai/clarifications/${asked.id}/answer`
  // The answer names the revision of the question it was given to, here the first.
  const body = { revision: 1, answer: asked.options[0].label }
  const key = randomUUID()
  const { data } = await desk.call('POST', path, body, key)
  expect(data.clarification).toEqual({ ...asked, state: 'answered' })
  // With the same key this is a repeat and gets the first result again. Without that key the next
  // call is a new answer to a question that is already answered, and is refused.
  expect((await desk.call('POST', path, body, key)).data).toEqual(data)
  expect((await desk.call('POST', path, body)).error.code).toBe('QUESTION_CLOSED')
  const { messages } = await desk.settled(chat, data.answer_message_id)
  expect(messages[0].body).toContain('What should be on the invoice')
  // The answer set the work going again, which ended in another question. It belongs to the new
  // reply and not to the message that asked first.
  expect(await pending()).toMatchObject([{ message_id: messages[0].id }])
  await desk.send('3 milk pans', { chat_id: chat })
  // An ordinary message in the chat answers the open question too. This is read right after the
  // send, so the question must close when the message is taken, not when its reply is written.
  expect(await pending()).toEqual([])
})

it('stops at once and takes up what comes next', async () => {
  const desk = await Desk.atPos(services)
  // Holds the work still, so that both questions are certainly unanswered when the cancellation
  // comes.
  services.switches.setAssistant({ working: false })
  const { data } = await desk.send('How are sales?')
  await desk.send('And expenses?', { chat_id: data.chat_id })
  const stopped = await desk.call('POST', `/vyn-ai/chats/${data.chat_id}/cancel`)
  expect(stopped.data.chat).toMatchObject({ id: data.chat_id, status: 'cancelled' })
  // The second waits behind the first, though the stopped work has only now noticed its end.
  await Promise.all([1, 2].map(() => desk.send('What did we spend this month?', { chat_id: data.chat_id })))
  services.switches.setAssistant({ working: true })
  // Seven are four messages of the owner, one system message for the stop, and two replies. The
  // two questions before the stop stay without a reply; a late one would make it eight.
  await expect.poll(async () => (await desk.get(`/chats/${data.chat_id}`)).messages.length).toBe(7)
  const { messages } = await desk.settled(data.chat_id)
  const roles = messages.map(({ role }: Json) => role)
  expect(roles).toEqual(['owner', 'owner', 'system', 'owner', 'owner', 'vyn', 'vyn'])
  // Starts behind the earlier events of this chat. Among the later ones each claim is followed by
  // its completion before the next claim, so the two messages were worked on one after the other.
  const { events } = await desk.get(`/chats/${data.chat_id}/events?after_version=4`)
  const steps = events.map(({ type }: Json) => type).filter((type: string) => /claimed|completed/.test(type))
  expect(steps).toEqual(['claimed', 'completed', 'claimed', 'completed'])
})

it('loses, repeats and withholds as the switches say, while the replay stays whole', async () => {
  const desk = await Desk.atPos(services)
  await desk.connect()
  services.switches.setAssistant({ loseEvents: 2, repeatEvents: 1 })
  const { chat } = await desk.ask('How are sales?')
  await expect.poll(() => desk.of('vyn-ai.event').at(-1)?.type).toBe('completed')
  // Versions 1 and 2 are lost and 3 comes twice, hence 3, 3, 4. The switches touch the pushed
  // frames; the versions themselves are counted on.
  const versions = desk.of('vyn-ai.event').map(({ version }) => version)
  expect(versions.slice(0, 3)).toEqual([3, 3, 4])
  // The replay has version 2, which was never pushed. Two events after version 1 are 2 and 3, so
  // reading goes on after 3.
  const replay = await desk.get(`/chats/${chat}/events?after_version=1&limit=2`)
  expect(replay).toMatchObject({ next_after_version: 3, has_more: true, events: [{ version: 2 }, { version: 3 }] })

  services.switches.setAssistant({ replayReset: 'history_unavailable' })
  const reset = await desk.get(`/chats/${chat}/events?after_version=1`)
  // When the history can't be given, the reader is moved to the newest version and gets a snapshot
  // in place of the events between.
  const current = versions.at(-1)
  expect(reset).toMatchObject({ events: [], next_after_version: current, snapshot: { version: current } })

  services.switches.setAssistant({ transcriptLag: 60_000 })
  // With this lag the chat reads as it did before the exchange, although its events have long been
  // pushed. A reader must cope with the two disagreeing.
  expect(await desk.get(`/chats/${chat}`)).toMatchObject({ chat: { event_version: 0 }, messages: [] })
  // The count is 1 for the one desk connected here, and the frame arrives just as it was given,
  // without a version or type being added.
  expect(services.switches.pushToAssistant('mara', 'vyn-ai.event', { any: 'frame' })).toBe(1)
  await expect.poll(() => desk.of('vyn-ai.event').at(-1)).toEqual({ any: 'frame' })
})

it('keeps files as they were given', async () => {
  const desk = await Desk.atPos(services)
  const form = new FormData()
  form.set('file', new File(['a,b\n1,2\n'], 'figures.csv', { type: 'text/csv' }))
  const { attachment } = (await desk.call('POST', '/vyn-ai/attachments', form)).data
  // Eight bytes: two lines of three characters, each with its line break. The checksum below is
  // taken from the same text, so a changed line ending would show in both.
  expect(attachment).toMatchObject({ name: 'figures.csv', mime_type: 'text/csv', size: 8 })
  expect(attachment.sha256).toBe(createHash('sha256').update('a,b\n1,2\n').digest('hex'))
  const { project } = (await desk.call('POST', '/vyn-ai/projects', { name: 'Audit' })).data
  const files = `/vyn-ai/projects/${project.id}/files`
  const { file } = (await desk.call('POST', files, { attachment_id: attachment.id })).data
  expect((await desk.get(`/projects/${project.id}/files`)).files).toEqual([file])
  // The project of one person is answered with 404 for another, even in the same business.
  const others = await Desk.atPos(services, 'tomas')
  expect((await others.call('GET', files)).status).toBe(404)
})

it('watches for a payment until it has arrived', async () => {
  const desk = await Desk.atPos(services)
  const { book } = services
  const sale = book.sales.find(one => one.companyId === 1 && !one.draft && one.paid < one.total)
  const { chat } = await desk.ask(`Tell me when ${book.contactName(sale?.customerId ?? 0)} has paid`)
  // Has the jobs checked now instead of waiting for their time. Nothing is paid yet, so the job
  // counts one check and stays active.
  services.switches.checkJobs()
  expect((await desk.get('/jobs?status=active')).jobs).toContainEqual(
    expect.objectContaining({ chat_id: chat, checks: 1 }),
  )
  // The request names a customer and no invoice, so every sale of that customer is paid in full
  // before the second check.
  for (const one of book.sales.filter(({ customerId }) => customerId === sale?.customerId))
    services.switches.change('invoices', one.key, { paid: one.total })
  services.switches.checkJobs()
  const { messages } = await desk.get(`/chats/${chat}`)
  expect(messages.at(-1)).toMatchObject({ role: 'vyn', job: { status: 'finished' } })
})

describe('a memory', () => {
  it('is made from what the owner tells, and used in the next answers', async () => {
    const desk = await Desk.atPos(services)
    const customer = services.book.contacts.find(({ kind, companyId }) => kind === 'customer' && companyId === 1)
    const draft = `Draft an invoice for ${customer?.displayName}: 1 milk pan`
    await desk.ask('Our invoices are payable in 45 days')
    await desk.ask(`Remember that ${customer?.displayName} gets 5% discount`)
    const { memories } = await desk.get('/memories?query=payable')
    expect(memories).toMatchObject([{ scope: 'business', text: 'Our invoices are payable in 45 days.' }])
    // Takes the first match. The check after the second draft therefore holds only if newer sales
    // stand before older ones, as the first draft still has its 5% discount.
    const drafted = () => services.book.sales.find(({ remarks }) => remarks === 'Drafted by Vyn AI')
    await desk.ask(draft)
    // 45 days from 2026-03-12: 19 lead to the end of March and 26 more to 2026-04-26. Neither this
    // term nor the discount is in the request itself.
    expect(drafted()).toMatchObject({ discountPercentage: 5, dueDate: '2026-04-26' })
    expect((await desk.ask('Who is our accountant?')).body).toContain('Petra Holm')

    // The two preferences are tried apart: without use, the known discount no longer reaches a
    // draft; without automatic creation, a stated preference leaves no memory behind.
    await desk.call('PATCH', '/vyn-ai/memory-preferences', { memory_use: false, automatic_creation: false })
    await desk.ask(draft)
    expect(drafted()).toMatchObject({ discountPercentage: 0 })
    await desk.ask('I prefer short answers')
    expect((await desk.get('/memories?query=short')).memories).toEqual([])
  })

  it('belongs to whom it is about', async () => {
    const [desk, other] = [await Desk.atPos(services), await Desk.atPos(services, 'tomas')]
    const [first] = (await desk.get('/memories?limit=1')).memories
    expect(first).toMatchObject({ scope: 'user', deletable: true })
    const { memories } = await other.get('/memories')
    expect(memories.map(({ id }: Json) => id)).not.toContain(first.id)
    // What concerns the business is seen by everybody in it, but this person can't delete it.
    expect(memories).toContainEqual(expect.objectContaining({ scope: 'business', deletable: false }))
    // Counted before the single deletion, so deleting all the rest must report one fewer: of four,
    // one goes first and three follow.
    const count = (await desk.get('/memories')).memories.length
    expect((await desk.call('DELETE', `/vyn-ai/memories/${first.id}`)).data).toMatchObject({ deleted: true })
    expect((await desk.call('DELETE', '/vyn-ai/memories')).data).toMatchObject({ deleted_count: count - 1 })
  })
})

describe('document work', () => {
  // Looked up when a test runs; at the time of collecting there is no book to search.
  const customer = () => services.book.contacts.find(({ kind, companyId }) => kind === 'customer' && companyId === 1)

  it('goes on after the reply, until all is there; feedback then changes all of it', async () => {
    const desk = await Desk.atWorkspace(services)
    // Slow enough that the first reply is read before the drafts are there.
    services.switches.setAssistant({ pace: 0.2 })
    const reply = await desk.ask('Draft invoices for our 3 best customers: 1 milk pan')
    const { iteration_id } = reply.document_work
    // The background task tells how many there are. The reply isn't sent again for each.
    const summary = 'The documents are being prepared.'
    expect(reply.document_work).toMatchObject({ state: 'in_progress', summary, can_give_feedback: false })
    const path = `/chats/${reply.chat}/document-work/${iteration_id}`
    await expect.poll(async () => (await desk.get(path)).document_work.state).toBe('completed')
    // One message follows the reply, not one for each draft, and it carries the same iteration.
    // Three documents took three checks of the job.
    const { messages } = await desk.get(`/chats/${reply.chat}?after=${reply.id}`)
    expect(messages).toMatchObject([{ job: { status: 'finished' }, document_work: { iteration_id } }])
    expect((await desk.get('/jobs?status=finished')).jobs[0]).toMatchObject({ kind: 'batch_documents', checks: 3 })

    const key = randomUUID()
    // The feedback goes to the iteration and names no document, so the discount has to reach all
    // three drafts.
    await desk.call('POST', `/vyn-ai${path}/feedback`, { message: '10% discount', client_token: key }, key)
    await desk.settled(reply.chat)
    const drafts = services.book.sales.filter(({ remarks }) => remarks === 'Drafted by Vyn AI')
    expect(drafts.map(({ discountPercentage }) => discountPercentage)).toEqual([10, 10, 10])
  })

  // Each row gives the decision, a change made to the invoice before it, and the state that must
  // result. In the last row the approval is given, but it was asked for an invoice that has since
  // changed, so nothing is submitted.
  it.each([
    ['approved', true, {}, 'completed'],
    ['declined', false, {}, 'rejected'],
    ['changed meanwhile', true, { remarks: 'Mine' }, 'stale'],
  ])('waits for approval, and ends when it is %s', async (_, agreed, change, state) => {
    const desk = await Desk.atWorkspace(services)
    const { chat, document_work } = await desk.ask(`Draft an invoice for ${customer()?.displayName}: 1 milk pan`)
    const asked = await desk.ask('Submit it', { chat_id: chat })
    // The request for approval is an iteration of its own, about the same documents as the one
    // that drafted them.
    expect(asked.document_work).toMatchObject({ state: 'pending_approval', documents: document_work.documents })
    const { name } = document_work.documents[0]
    if (Object.keys(change).length > 0) services.switches.change('invoices', name, change)
    expect(services.switches.decideDocuments('mara', agreed)).toBe(1)
    const path = `/chats/${chat}/document-work/${asked.document_work.iteration_id}`
    expect((await desk.get(path)).document_work.state).toBe(state)
    // The invoice stops being a draft in the completed case alone; declined and stale leave it as
    // it was.
    expect(services.book.sales.find(({ key }) => key === name)?.draft).toBe(state !== 'completed')
    // The drafting was the first completion, so reading after 1 leaves it out and shows whether
    // the submission added another.
    const { completions } = await desk.get('/document-work/completions?after=1')
    expect(completions).toHaveLength(state === 'completed' ? 1 : 0)
  })
})

it('has a step done on its owner’s computer, which answers once for each', async () => {
  const desk = await Desk.atPos(services)
  await desk.connect()
  // Asked before the device is registered, so there is no computer the step could be done on.
  expect((await desk.ask('What is on my screen?')).body).toContain('Computer control is off')
  const { device_id } = desk
  const device = { device_id, platform: 'linux', app_version: '1', mode: 'act', capabilities: ['desktop_open_url'] }
  const registration = { ...device, allow_list_summary: { apps: [], commands: [] } }
  expect((await desk.call('PUT', '/vyn-ai/desktop-device', registration)).status).toBe(200)
  // The full stop ends the sentence and isn't part of the address; the action's arguments below
  // are without it.
  const { data } = await desk.send('Open the page https://tax.test/form.')
  await expect.poll(() => desk.of('vyn-ai.event').find(({ type }) => type === 'desktop_action')).toBeTruthy()
  const claim = async (id: string) => desk.call('POST', '/vyn-ai/desktop-actions/claim', { device_id: id, limit: 5 })
  // A device that was never registered can't claim, so the action remains for the one that was.
  expect((await claim(randomUUID())).status).toBe(422)
  const { actions } = (await claim(device_id)).data
  expect(actions).toMatchObject([{ tool: 'desktop_open_url', arguments: { url: 'https://tax.test/form' } }])
  // Claiming hands an action out once. A second claim finds nothing, which keeps a step from being
  // done twice.
  expect((await claim(device_id)).data.actions).toEqual([])
  const [{ id, claim_token }] = actions
  const post = (token: string, body: object) =>
    desk.call('POST', `/vyn-ai/desktop-actions/${id}/result`, { claim_token: token, ...body }, token)
  const denied = { status: 'denied', reason: 'user_declined' }
  // A result counts only with the token handed out at the claim. With another one the action isn't
  // found and stays open for the real result below.
  expect((await post('0'.repeat(64), denied)).status).toBe(404)
  expect((await post(claim_token, denied)).data.action.status).toBe('denied')
  // The refusal is a result like others: it lets the waiting reply go on, which then tells the
  // owner.
  const { messages } = await desk.settled(data.chat_id, data.message_id)
  expect(messages[0].body).toContain('You didn’t allow it')
})
