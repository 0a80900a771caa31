import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { posSession } from '../../identity/scripted-sessions.ts'
import { scriptedService, success } from '../scripted-service.ts'

const id = '00000000-0000-4000-8000-000000000001'

describe('projects', () => {
  it('are listed, unless there are too many', async () => {
    const list = (projects: unknown) => scriptedService(success({ projects })).vynAi.projects(posSession)
    expect((await list([{ id: 1, name: 'A' }, { id: 2 }])).projects).toHaveLength(1)
    const refused = { message: 'Vyn returned an invalid project list.' }
    await expect(list(Array(201).fill({}))).rejects.toMatchObject({ ...refused, retrySameToken: false })
    await expect(list({})).rejects.toMatchObject({ ...refused, retrySameToken: true })
  })

  it('carry what is given', async () => {
    const { vynAi, sent } = scriptedService(success({ project: { id: 7, name: 'A' } }))
    await vynAi.createProject(posSession, { name: ' A ', description: '' })
    await vynAi.updateProject(posSession, 7, { instructions: ' Be kind ' })
    expect(sent.map(({ body }) => body)).toEqual([{ name: 'A', description: '' }, { instructions: ' Be kind ' }])
    await expect(vynAi.updateProject(posSession, 8, { name: 'B' })).rejects.toThrow('Vyn returned an invalid project.')
  })

  it('are not sent as they are when a text is wrong', async () => {
    const { vynAi, sent } = scriptedService()
    await expect(vynAi.updateProject(posSession, 7, {})).rejects.toThrow('There is nothing to change on this project.')
    await expect(vynAi.createProject(posSession, { name: 'A', description: 'x'.repeat(2_001) })).rejects.toThrow(
      'The description may be at most 2,000 characters.',
    )
    expect(sent).toEqual([])
  })

  it('lose a file only when the service confirms that one', async () => {
    const { vynAi, asked } = scriptedService(success({ deleted: true, id: 17 }))
    expect(await vynAi.removeProjectFile(posSession, 7, '17')).toEqual({ deleted: true, id: '17' })
    await expect(vynAi.removeProjectFile(posSession, 7, '017')).rejects.toThrow('did not confirm')
    await expect(vynAi.removeProjectFile(posSession, 7, '../1')).rejects.toThrow('That file is not available.')
    await expect(vynAi.addProjectFile(posSession, 7, '17')).rejects.toThrow('That attachment is not available.')
    expect(asked()).toEqual(['DELETE /projects/7/files/17', 'DELETE /projects/7/files/017'])
  })
})

describe('an attachment', () => {
  const content = new TextEncoder().encode('0123456789')
  const sha256 = createHash('sha256').update(content).digest('hex')

  it('is uploaded as a form', async () => {
    const { vynAi, sent } = scriptedService(success({ attachment: { id, name: 'a.txt', size: 10 } }))
    const upload = { name: 'a.txt', mimeType: 'text/plain', content }
    expect(await vynAi.uploadAttachment(posSession, upload)).toMatchObject({ id })
    const form = await new Response(sent[0]?.body as Blob).formData()
    const file = form.get('file') as File
    expect([file.name, file.type, await file.text()]).toEqual(['a.txt', 'text/plain', '0123456789'])
    expect(sent[0]?.headers).not.toHaveProperty('Content-Type')
  })

  it.each([
    ['whole', content, 10, sha256.toUpperCase(), null],
    ['of unknown size', content, 0, '', null],
    ['empty', new Uint8Array(), 0, '', 'did not match its expected size'],
    ['cut off', content, 11, sha256, 'did not match its expected size'],
    ['changed', content, 10, sha256.replace(/^./, '_'), 'failed its integrity check'],
    ['with half a digest', content, 10, sha256.slice(1), 'failed its integrity check'],
  ])('%s', async (_, body, size, digest, fault) => {
    const headers = { 'Content-Type': 'Text/Plain; charset=utf-8' }
    const { vynAi } = scriptedService({ body, headers })
    const download = vynAi.downloadAttachment(posSession, { id, size, sha256: digest })
    if (fault) await expect(download).rejects.toThrow(fault)
    else expect(await download).toEqual({ content, mimeType: 'text/plain' })
  })
})

describe('document work', () => {
  const target = { chatId: 5, iterationId: id.toUpperCase() }
  const work = {
    ...{ iteration_id: id, state: 'in_progress', summary: 'An invoice', documents: [], can_give_feedback: false },
  }

  it('is read for one turn', async () => {
    const { vynAi } = scriptedService(success({ document_work: work }))
    expect(await vynAi.documentWork(posSession, target)).toEqual(work)
    const other = { ...target, iterationId: id.replace('1', '2') }
    await expect(vynAi.documentWork(posSession, other)).rejects.toThrow('Vyn returned an invalid document review.')
  })

  it('takes feedback under its own token', async () => {
    const feedback = { ...target, message: ' Good ', clientToken: id }
    const iteration_id = id.replace('1', '2')
    const { vynAi, sent } = scriptedService(
      success({ chat_id: 5, message_id: 9, iteration_id }),
      success({ chat_id: 5, message_id: 0, iteration_id }),
    )
    expect(await vynAi.documentFeedback(posSession, feedback)).toEqual({ chat_id: 5, message_id: 9, iteration_id })
    expect(sent[0]).toMatchObject({ body: { message: 'Good', client_token: id }, headers: { 'Idempotency-Key': id } })
    await expect(vynAi.documentFeedback(posSession, feedback)).rejects.toMatchObject({ retrySameToken: true })
  })

  it('is followed from a place in its list', async () => {
    const { vynAi, asked } = scriptedService(success({ completions: [], next_cursor: null }), success({}))
    expect(await vynAi.documentCompletions(posSession, '0')).toEqual({ completions: [], next_cursor: null })
    await expect(vynAi.documentCompletions(posSession, '5')).rejects.toThrow('Vyn returned invalid document updates.')
    await expect(vynAi.documentCompletions(posSession, '05')).rejects.toThrow('That document update cursor is invalid.')
    expect(asked()).toHaveLength(2)
  })
})
