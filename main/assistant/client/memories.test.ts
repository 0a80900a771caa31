/*
 * Checks the reading and deleting of memories against scripted answers: which paths are asked for,
 * and that a repeated page or an unconfirmed deletion is an error.
 */
import { expect, it } from 'vitest'
import { posSession } from '../../identity/scripted-sessions.ts'
import { scriptedService, success } from '../scripted-service.ts'

const id = '00000000-0000-0000-0000-00000000000a'

it('reads memories page by page, and never the same page twice', async () => {
  // The one answer serves both reads. Its cursor is fine for the first, which named none, and a
  // repetition for the second.
  const { vynAi, asked } = scriptedService(success({ memories: [], next_cursor: id }))
  expect(await vynAi.memories(posSession)).toEqual({ memories: [], next_cursor: id })
  const next = vynAi.memories(posSession, { limit: 5, query: 'a b', cursor: id })
  await expect(next).rejects.toThrow('Vyn AI returned a repeated memory page.')
  expect(asked()).toEqual(['GET /memories?limit=20', `GET /memories?limit=5&query=a+b&cursor=${id}`])
})

it('takes a deletion as done only when the service says so', async () => {
  // The answers are used in the order of the calls below. Zero deleted memories is a valid result,
  // a count of -1 is not, and a confirmed deletion still fails when its revision is -1.
  const { vynAi, asked } = scriptedService(
    success({ deleted: true, revision: 3 }),
    success({ deleted_count: 0, revision: 4 }),
    success({ deleted: false, revision: 3 }),
    success({ deleted_count: -1, revision: 4 }),
    success({ deleted: true, revision: -1 }),
  )
  const one = () => vynAi.deleteMemory(posSession, id)
  const all = () => vynAi.deleteAllMemories(posSession)
  expect(await one()).toEqual({ deleted: true, revision: 3 })
  expect(await all()).toEqual({ deleted_count: 0, revision: 4 })
  await expect(one()).rejects.toThrow('Vyn AI could not confirm deletion.')
  await expect(all()).rejects.toThrow('Vyn AI could not confirm deletion.')
  await expect(one()).rejects.toThrow('Vyn AI returned an invalid memory revision.')
  expect(asked().slice(0, 2)).toEqual([`DELETE /memories/${id}`, 'DELETE /memories'])
})
