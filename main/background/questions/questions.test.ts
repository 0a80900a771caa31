/*
 * Checks how stored notification data is normalised, how a session is reduced to the scope of its
 * account, how a click or reply is parsed, and how a question becomes toast XML. The stored-data
 * cases each change one field of a sound file or notification, so a failure points at one rule.
 * One tag runs through the stored binding, the activation arguments and the XML.
 */
import { expect, it } from 'vitest'
import { backgroundScope } from '../../identity/index.ts'
import { posSession } from '../../identity/scripted-sessions.ts'
import { newBackgroundAiData, normalizeBackgroundAiData } from './background-ai-data.ts'
import { clarificationToastXml, notificationActivation } from './clarification-toast.ts'

const id = '00000000-0000-4000-8000-00000000000A'
const scope = 'a'.repeat(64)
const tag = '0123456789abcdef'
const binding = {
  ...{ tag, scope, clarificationId: id, revision: 1, ownerUserId: 2, businessId: 3, chatId: 4, messageId: 5 },
  ...{ accountKey: null, answerToken: id, createdAt: 6 },
}
const preferences = { enabled: true, paused: false, launchAtLogin: false }
/**
 * The number in `pausePending` is no boolean, yet it costs neither preferences nor notifications:
 * it comes back as false.
 */
const stored = { version: 1, scope, preferences, pausePending: 1, notifications: [binding] }

it.each([
  [{ version: 2 }],
  [{ scope: null }],
  [{ scope: 'A'.repeat(64) }],
  [{ preferences: { ...preferences, enabled: 'true' } }],
])('takes a file with %j for none', change => {
  expect(normalizeBackgroundAiData({ ...stored, ...change })).toEqual(newBackgroundAiData())
})

it('keeps the last 500 notifications, and of them those that are sound', () => {
  const damaged = [
    { tag: tag.slice(1) },
    { answerHash: scope.toUpperCase() },
    { accountKey: 'x'.repeat(241) },
    { accountKey: '' },
    { revision: 0 },
    { clarificationId: 'a1' },
    { answered: 1 },
  ]
  const all = Array.from({ length: 600 }, (_, at) => ({ ...binding, createdAt: at + 1 }))
  // Of these 607 entries the seven damaged ones go first, and the cut then leaves the sound ones
  // created at 101 to 600. Cutting first would leave 493.
  const notifications = [...all, ...damaged.map(change => ({ ...binding, ...change }))]
  const data = normalizeBackgroundAiData({ ...stored, notifications })
  expect(data).toEqual({ ...stored, pausePending: false, notifications: all.slice(100) })
})

it('knows an account by its person, site and business', () => {
  const { vyn } = posSession
  const own = backgroundScope(posSession)
  expect(backgroundScope({ ...posSession, token: 'new', vyn: { ...vyn, access_token: 'new' } })).toBe(own)
  expect(backgroundScope({ ...posSession, vyn: { ...vyn, business_id: 8 } })).not.toBe(own)
  expect(backgroundScope({ ...posSession, vyn: undefined })).toBeNull()
})

const open = `type=action&action=0&tag=${tag}`
const reply = `type=reply&tag=${tag}`
// The type has to agree with the arguments, and an empty reply still counts as an answer while a
// missing one doesn't. The appended 0 makes a tag of 17 characters, which is refused.
it.each([
  [{ arguments: open, type: 'action' }, { tag }],
  [{ arguments: open, type: 'reply', reply: '' }, null],
  [{ arguments: reply, type: 'action' }, null],
  [
    { arguments: reply, type: 'reply', reply: '' },
    { tag, answer: '' },
  ],
  [{ arguments: reply, type: 'reply', reply: 'x'.repeat(8_001) }, null],
  [{ arguments: reply, type: 'reply' }, null],
  [{ arguments: `${open}0`, type: 'action' }, null],
  [{ arguments: open.toUpperCase(), type: 'action' }, null],
  [{ arguments: open.replace('abc', 'ABC'), type: 'action' }, null],
  [null, null],
])('reads the activation %j', (details, activation) => {
  expect(notificationActivation(details)).toEqual(activation)
})

it('writes a question as Windows reads it', () => {
  const xml = clarificationToastXml(tag, { prompt: `<b>'${'x'.repeat(1_200)}`, allow_custom: true })
  // The prompt is cut to 1,000 characters before it is escaped: four for the markup and quote,
  // then 996 of the 1,200 x. Cutting afterwards could split an entity.
  expect(xml).toContain(`<text>&lt;b&gt;&apos;${'x'.repeat(996)}</text>`)
  expect(xml).toContain(`<toast launch="type=action&amp;action=0&amp;tag=${tag}">`)
  expect(xml).toContain(`arguments="type=reply&amp;tag=${tag}" hint-inputId="reply"/>`)
  const closed = clarificationToastXml(tag, { prompt: 'Yes?', allow_custom: false })
  expect(closed).toContain('<actions><action content="Open question" activationType="foreground"')
  expect(() => clarificationToastXml('"/>', { prompt: '', allow_custom: true })).toThrow(
    'Invalid notification identity.',
  )
})
