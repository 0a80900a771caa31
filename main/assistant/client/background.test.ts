/*
 * Checks the background settings and questions against a scripted service, which hands out its
 * answers in order and records what was sent. The cases pair a sound answer with damaged ones, and
 * look at the recorded requests to tell a refusal before sending from one after it. Once the
 * script runs out, its last answer is given again.
 */
import { expect, it } from 'vitest'
import { posSession } from '../../identity/scripted-sessions.ts'
import { scriptedService, success } from '../scripted-service.ts'

const id = '00000000-0000-4000-8000-00000000000a'
const key = '00000000-0000-4000-8000-00000000000b'
const settings = {
  ...{ owner_user_id: 1, business_id: 7, revision: 0, background_enabled: true, background_paused: false },
  notification_policy: 'clarifications_only',
}
const clarification = {
  ...{ id, owner_user_id: 1, business_id: 7, chat_id: 3, message_id: 4, revision: 1, state: 'pending' },
  ...{ prompt: 'Which?', allow_custom: true, account_key: null, options: [{ id: 'a', label: 'One' }] },
}

it('reads the policy, and changes only what is named', async () => {
  // Three answers serve four calls. The policy 'all' answers both the second save and the last
  // read, so the same bad settings are refused with two different messages.
  const { vynAi, sent } = scriptedService(
    success({ settings: { ...settings, further: 1 } }),
    success({ settings: { ...settings, revision: 1, background_paused: true } }),
    success({ settings: { ...settings, notification_policy: 'all' } }),
  )
  // The field "further" must not come through, as toEqual would fail on it.
  expect(await vynAi.automationSettings(posSession)).toEqual(settings)
  const save = () => vynAi.saveAutomationSettings(posSession, 0, { background_paused: true }, key)
  expect(await save()).toMatchObject({ revision: 1 })
  // Only the switch that was named is in the body, next to the revision; background_enabled is not
  // sent along.
  expect(sent[1]).toMatchObject({
    method: 'PATCH',
    body: { revision: 0, background_paused: true },
    headers: { 'Idempotency-Key': key },
  })
  await expect(save()).rejects.toThrow('Vyn did not confirm the background AI settings.')
  await expect(vynAi.automationSettings(posSession)).rejects.toThrow('not available for this account.')
})

it.each([
  ['a question of revision 0', { revision: 0 }],
  ['21 options', { options: Array.from({ length: 21 }, (_, at) => ({ id: `${at}`, label: 'x' })) }],
  ['two options of one id', { options: [clarification.options[0], clarification.options[0]] }],
  ['too long a question', { prompt: 'x'.repeat(8_001) }],
])('refuses a page with %s', async (_what, change) => {
  // The first question is sound, so this shows that one bad question spoils the whole page instead
  // of being left out.
  const page = { clarifications: [clarification, { ...clarification, ...change }], next_cursor: null }
  const { vynAi } = scriptedService(success(page))
  await expect(vynAi.pendingClarifications(posSession)).rejects.toThrow('Vyn returned an invalid question.')
})

it('pages through the questions, and asks for none with a cursor that can’t be one', async () => {
  const { vynAi, asked } = scriptedService(
    success({ clarifications: [{ ...clarification, options: [] }], next_cursor: 'a b' }),
    success({ clarifications: Array(51).fill(clarification), next_cursor: null }),
  )
  // A question without options is fine. The cursor's blank must come out as "+" in the next
  // request.
  expect((await vynAi.pendingClarifications(posSession)).next_cursor).toBe('a b')
  await expect(vynAi.pendingClarifications(posSession, 'a b')).rejects.toThrow('invalid list of questions')
  // One character over the limit of 4,000 is refused before sending, so the list below has two
  // requests and not three.
  await expect(vynAi.pendingClarifications(posSession, 'x'.repeat(4_001))).rejects.toThrow('cursor is invalid')
  const path = 'GET /clarifications?status=pending&limit=50'
  expect(asked()).toEqual([path, `${path}&cursor=a+b`])
})

it('takes only the question that it asked for, and only a confirmed answer', async () => {
  const answered = { clarification: { ...clarification, state: 'answered' }, answer_id: 'n1', answer_message_id: 9 }
  const { vynAi, sent } = scriptedService(
    success({ clarification }),
    success(answered),
    success({ ...answered, answer_message_id: null }),
  )
  // The id contains a letter, so its upper-case form differs from the one in the answer. The
  // comparison is exact, and the question is refused although the request was made.
  await expect(vynAi.clarification(posSession, id.toUpperCase())).rejects.toThrow('Vyn returned an invalid question.')
  const answer = (text: string) => vynAi.answerClarification(posSession, id, 1, text, key)
  await answer('x'.repeat(8_000))
  // The answer lacks a message id, so it counts as unconfirmed. The blanks around the text must
  // reach the service untouched.
  await expect(answer(' Riverside ')).rejects.toMatchObject({
    message: 'Vyn did not confirm your answer. Open the chat to check it.',
    retrySameToken: true,
  })
  expect(sent.at(-1)?.body).toEqual({ revision: 1, answer: ' Riverside ' })
  await expect(answer('  ')).rejects.toThrow('That answer is invalid.')
  await expect(vynAi.clarification(posSession, '../jobs')).rejects.toThrow('That question is not available.')
  // One question and two answers were sent; the blank answer and the id that is a path never left.
  expect(sent).toHaveLength(3)
})
