// Work in the background, and spoken summaries, which may become such work.

import type { Hono } from 'hono'
import { PosError, posData, posNotFound } from '../../contract.ts'
import { readBody } from '../../pos/request.ts'
import type { SignedInEnv } from '../../pos/sessions.ts'
import type { Assistant } from '../assistant.ts'
import { spoken } from '../spoken.ts'
import { jobView } from '../views.ts'
import { have, idOf, invalid, messageOf, ownerOf } from './common.ts'

/** A longer answer takes a while to be summed up. */
const AT_ONCE = 1200

export const jobRoutes = (app: Hono<SignedInEnv>, assistant: Assistant): void => {
  const { chats, jobs } = assistant

  app.get('/jobs', context => {
    const { chat_id, status = 'all' } = context.req.query()
    if (!['active', 'finished', 'all'].includes(status)) throw invalid('status', 'The status filter is invalid.')
    // A job that is neither waiting nor running counts as finished. The last filter below compares
    // two truths: for finished its right side is false, so a running job drops out and an ended
    // one stays.
    const active = (one: { status: string }) => ['waiting', 'running'].includes(one.status)
    const rows = jobs
      .of(ownerOf(context))
      .filter(job => chat_id === undefined || String(job.chat.id) === chat_id)
      .filter(job => status === 'all' || active(job) === (status === 'active'))
    return context.json(posData({ jobs: rows.slice(0, 200).map(jobView) }))
  })

  app.post('/jobs/:id/cancel', context => {
    // Only the owner's own jobs are searched, so the id of someone else's job gets the same answer
    // as an unknown one.
    const job = jobs.of(ownerOf(context)).find(one => one.id === idOf(context))
    if (!job) throw posNotFound('background task')
    jobs.cancel(job)
    return context.json(posData({ job: jobView(job) }))
  })

  app.post('/chats/:id/messages/:message/speech', async context => {
    const chat = have(chats.find(ownerOf(context), idOf(context)), 'chat')
    const message = messageOf(chat, idOf(context, 'message'))
    await readBody(context)
    if (message.role !== 'vyn')
      throw new PosError(422, 'NOT_A_VYN_REPLY', 'Only an answer of the assistant can be summarised.')
    // Keeps the summary on the message, so that a later request gets the stored one, with its
    // first generated_at, instead of a new one.
    const speak = () => {
      const speech = { summary: spoken(message.body), language: 'en', generated_at: new Date().toISOString() }
      message.extras.speech = speech
      return speech
    }
    // A stored summary is returned whatever the length of the answer, and speak runs only when
    // there is none. Without one, an answer of 1200 characters is summed up at once, while one of
    // 1201 becomes a job.
    if (message.extras.speech || message.body.length <= AT_ONCE)
      return context.json(posData({ message_id: message.id, speech: message.extras.speech ?? speak() }))
    // Once check has run, the summary is on the message, and the same request is then answered
    // directly instead of starting another job.
    const job = jobs.start(chat, 'speech', {
      title: 'Prepare a spoken summary',
      detail: `Of the answer in “${chat.title}”.`,
      check: () => speak().summary,
    })
    return context.json(posData({ job: jobView(job) }), 202)
  })
}
