/*
 * Checks the log's exact output, with a fixed time and two arrays that collect the lines. Errors
 * and warnings go to one, information to the other.
 */
import { expect, it } from 'vitest'
import { createLog } from './log.ts'

it('writes one line for each record, without secrets at any depth', () => {
  const out: string[] = []
  const err: string[] = []
  const log = createLog({
    now: () => new Date('2025-03-04T05:06:07.089Z'),
    out: line => out.push(line),
    err: line => err.push(line),
  })
  // The key decides, not the value: the number under `errorCode` is hidden, the one under `status`
  // stays.
  const context = {
    refresh_token: 'a',
    Authorization: { scheme: 'b' },
    errorCode: 3,
    status: 404,
    users: [{ name: 'Ada', Password: 'c' }],
  }
  // The copy shows that hiding secrets leaves the caller's own object unchanged.
  const before = structuredClone(context)
  log('error', 'It failed', context)
  log('warn', 'Careful')
  // The line break must come out escaped, or one record would take two lines.
  log('info', 'Good\nnews', { at: null })

  expect(context).toEqual(before)
  expect(err).toEqual([
    '{"timestamp":"2025-03-04T05:06:07.089Z","level":"error","message":"It failed","context":' +
      '{"refresh_token":"[REDACTED]","Authorization":"[REDACTED]","errorCode":"[REDACTED]","status":404,' +
      '"users":[{"name":"Ada","Password":"[REDACTED]"}]}}\n',
    '{"timestamp":"2025-03-04T05:06:07.089Z","level":"warn","message":"Careful"}\n',
  ])
  expect(out).toEqual([
    '{"timestamp":"2025-03-04T05:06:07.089Z","level":"info","message":"Good\\nnews","context":{"at":null}}\n',
  ])
})
