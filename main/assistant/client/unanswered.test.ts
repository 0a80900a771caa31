/*
 * Checks what the client does when the answer to a creation or a deletion is lost and the user
 * tries again. A creation is repeated with the same body and idempotency key until its outcome is
 * known; after that the same input gets a new key. A deletion that ends in "not found" counts as
 * done only if an earlier attempt was left open. The tests script the answers in order and compare
 * the keys and bodies that were sent.
 */
import { describe, expect, it } from 'vitest'
import { posSession } from '../../identity/scripted-sessions.ts'
import { type AssistantAnswer, refusal, scriptedService, success } from '../scripted-service.ts'

const uuid = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`
const server = { host: 'mail.acme.test', port: 993, security: 'ssl' as const, username: 'ann', password: 'secret' }
const mailbox = { account_email: 'ann@acme.test', imap: server, smtp: server }
const file = { name: 'a.txt', mimeType: 'text/plain', content: new TextEncoder().encode('text') }
type Service = ReturnType<typeof scriptedService>['vynAi']

const keysOf = ({ sent }: ReturnType<typeof scriptedService>) => sent.map(({ headers }) => headers?.['Idempotency-Key'])

describe('a creation that the user repeats', () => {
  it.each<[string, (vynAi: Service) => Promise<unknown>]>([
    ['project', vynAi => vynAi.createProject(posSession, { name: 'Harbour' })],
    ['project file', vynAi => vynAi.addProjectFile(posSession, 7, uuid(1))],
    ['mailbox', vynAi => vynAi.createImapConnection(posSession, mailbox)],
    ['attachment', vynAi => vynAi.uploadAttachment(posSession, file)],
  ])('after a lost answer is the same %s, to the last byte', async (_, create) => {
    // One scripted answer serves both calls, so the second attempt times out like the first.
    const service = scriptedService('timeout')
    for (const _ of [1, 2]) await expect(create(service.vynAi)).rejects.toThrow('taking longer than expected')
    // JSON.stringify would turn a Blob into {} whatever it holds, so the text of an upload is read
    // instead.
    const [first, second] = await Promise.all(
      service.sent.map(({ body }) => (body instanceof Blob ? body.text() : JSON.stringify(body))),
    )
    expect(second).toBe(first)
    expect(new Set(keysOf(service)).size).toBe(1)
  })

  // The first four outcomes leave open whether the project was made, so its key is kept. A 422
  // from the service or a usable record settles the matter, and the next attempt gets a new key.
  it.each<[string, AssistantAnswer, boolean]>([
    ['a fault of the service', refusal(502), true],
    ['the page of a proxy', { status: 403, body: '<html>' }, true],
    ['an answer that makes no sense', success({}), true],
    ['a service that is too busy to look', refusal(429), true],
    ['a refusal', refusal(422), false],
    ['a record', success({ project: { id: 7, name: 'Harbour' } }), false],
  ])('after %s is the same one: %s', async (_, answer, same) => {
    const service = scriptedService(answer)
    const create = (name: string) => service.vynAi.createProject(posSession, { name }).catch(() => null)
    // Another name comes in between to show that the key belongs to the content: 'Quay' gets its
    // own and doesn't displace the one kept for 'Harbour'.
    for (const name of ['Harbour', 'Quay', 'Harbour']) await create(name)
    const [first, other, again] = keysOf(service)
    expect(other).not.toBe(first)
    expect(again === first).toBe(same)
  })

  type Act = (vynAi: Service) => Promise<unknown>
  it.each<[string, Record<string, unknown>, Act, Act]>([
    [
      'project',
      { id: 7, name: 'Harbour' },
      vynAi => vynAi.createProject(posSession, { name: 'Harbour' }),
      vynAi => vynAi.deleteProject(posSession, 7),
    ],
    [
      'project file',
      { id: 17, name: 'a.txt', size: 4 },
      vynAi => vynAi.addProjectFile(posSession, 7, uuid(1)),
      vynAi => vynAi.removeProjectFile(posSession, 7, '17'),
    ],
    [
      'mailbox',
      { id: uuid(2), provider: 'imap', status: 'active', account_email: 'ann@acme.test' },
      vynAi => vynAi.createImapConnection(posSession, mailbox),
      vynAi => vynAi.deleteConnection(posSession, uuid(2)),
    ],
  ])('is another %s once the first one was deleted', async (_, made, create, remove) => {
    // Three calls make four requests. The repeated creation goes out under the lost key and is
    // answered with the record that was deleted meanwhile. The client recognises its id and at
    // once creates another under a new key. For the project file this means matching the number 17
    // with the '17' that was removed.
    const service = scriptedService('timeout', success({ deleted: true, id: made.id }), success(made), success(made))
    await expect(create(service.vynAi)).rejects.toThrow()
    await remove(service.vynAi)
    await create(service.vynAi)
    const [lost, , answeredAgain, another] = keysOf(service)
    expect(answeredAgain).toBe(lost)
    expect(another).not.toBe(lost)
    expect(service.sent).toHaveLength(4)
  })

  // The second upload yields another attachment id, but the repeated request must still carry the
  // first one. A changed body would no longer be the same creation under the same key.
  it('is the same project file when its file was chosen and uploaded again', async () => {
    const uploaded = (digit: number) => success({ id: uuid(digit), name: 'a.txt', size: 4 })
    const service = scriptedService(uploaded(1), 'timeout', uploaded(2), success({ id: 1, name: 'a.txt' }))
    const add = async () => {
      const { id } = await service.vynAi.uploadAttachment(posSession, file)
      return service.vynAi.addProjectFile(posSession, 7, id)
    }
    await expect(add()).rejects.toThrow()
    // Only the request matters here, so a rejected answer is ignored.
    await add().catch(() => null)
    const [, first, , second] = service.sent
    expect(first?.body).toEqual({ attachment_id: uuid(1) })
    expect([second?.body, keysOf(service)[3]]).toEqual([first?.body, keysOf(service)[1]])
  })
})

describe('a deletion', () => {
  const deletions: [string, (vynAi: Service) => Promise<unknown>][] = [
    ['chat', vynAi => vynAi.deleteChat(posSession, 5)],
    ['memory', vynAi => vynAi.deleteMemory(posSession, uuid(1))],
    ['project', vynAi => vynAi.deleteProject(posSession, 7)],
    ['project file', vynAi => vynAi.removeProjectFile(posSession, 7, '17')],
    ['mailbox', vynAi => vynAi.deleteConnection(posSession, uuid(1))],
  ]

  it.each(deletions)('whose answer was lost is done when the %s is gone', async (_, remove) => {
    // The 404 answers the second and the third attempt. The second is taken as success because the
    // first was left open; that settles it, so the third is an ordinary failure.
    const { vynAi } = scriptedService('timeout', refusal(404, { message: 'Not found' }))
    await expect(remove(vynAi)).rejects.toThrow()
    expect(await remove(vynAi)).toMatchObject({ deleted: true })
    await expect(remove(vynAi)).rejects.toThrow('Not found')
  })

  // A 404 proves nothing without an open attempt before it, nor when it comes as a web page
  // instead of the service's own answer. A definite refusal in between ends the open attempt, so
  // the later 404 is reported as it is.
  it.each<[string, AssistantAnswer[]]>([
    ['nobody had deleted it before', [refusal(404)]],
    ['the page of a proxy says so', ['timeout', { status: 404, body: '<html>' }]],
    ['an earlier one was refused', ['timeout', refusal(422), refusal(404)]],
  ])('is not done when %s', async (_, answers) => {
    const { vynAi } = scriptedService(...answers)
    for (const _ of answers) await expect(vynAi.deleteChat(posSession, 5)).rejects.toThrow()
  })
})
