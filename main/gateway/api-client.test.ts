/*
 * Runs an `ApiClient` against scripted answers instead of a network and checks what it sends,
 * returns and reports. `setUp` hands out a client already configured with `session`, together with
 * the list of requests that reached the http function. One answer is used up per request, so the
 * length of that list and the end of the script show whether something was sent twice. The last
 * test moves one client from a site to a Vyn session and then signs it out.
 */
import { describe, expect, it } from 'vitest'
import { type FailureKind, failureKind } from '../../shared/failures.ts'
import { type HttpRequest, NoAnswerError, systemClock } from '../core/index.ts'
import { answerWith, type ScriptedAnswer } from '../core/scripted-http.ts'
import { type DesktopSession, SessionExpiredError } from '../identity/index.ts'
import { siteSession } from '../identity/scripted-sessions.ts'
import { ApiClient, type ApiClientOptions } from './api-client.ts'
import { workspaceFileUrl } from './erpnext-site.ts'

/**
 * `renewed` differs from this one in token and expiry alone and stays in its scope, while the
 * added right of `promoted` makes another scope for the same user.
 */
const session: DesktopSession = { ...siteSession, permissions: ['dashboard'], token: 'first' }
const renewed = { ...session, token: 'second', expiresAt: '2027-01-01T00:00:00Z' }
const promoted = { ...renewed, permissions: ['dashboard', 'sales'] }
const pos: DesktopSession = { ...session, provider: 'vyn', backend: 'vyn' }

type Answer = ScriptedAnswer | NoAnswerError

/** A client of a site that gives these answers in turn. `meanwhile` runs while the first one is on its way. */
const setUp = (answers: Answer[], options?: ApiClientOptions, meanwhile?: (client: ApiClient) => void) => {
  const sent: HttpRequest[] = []
  const client = new ApiClient(
    {
      http: async request => {
        sent.push(request)
        // Without this pause `meanwhile` would run inside the client's own call of `http`, before
        // that call has returned a promise.
        await Promise.resolve()
        if (sent.length === 1) meanwhile?.(client)
        const answer = answers.shift()
        if (!answer) throw new Error('one request too many')
        if (answer instanceof Error) throw answer
        return answerWith(answer)
      },
      clock: systemClock,
      log: () => {},
      vynApiUrl: () => 'https://pos.test/api',
    },
    options,
  )
  client.configure(session)
  return { client, sent }
}

const request = {
  method: 'GET',
  path: '/api/method/orvanta.desktop_api.lamps',
  params: { from: 'a b', to: null },
} as const
/**
 * Status 417 together with this exception type is what sends `request` to the second route.
 */
const rejected = { status: 417, body: { exc_type: 'server.exceptions.ValidationError' } }

describe('a request to a workspace', () => {
  it('carries the token and leaves out what has no value', async () => {
    // `data` is the answer as soon as it is present, even when null; the `message` beside it is
    // not taken in its place.
    const { client, sent } = setUp([{ body: { data: null, message: 'no' } }])
    expect(await client.request(request)).toBeNull()
    expect(sent[0]).toMatchObject({
      method: 'GET',
      url: 'https://acme.test/api/method/orvanta.desktop_api.lamps?from=a+b',
      headers: { Authorization: 'Bearer first' },
    })
  })

  // Markup goes before the cut to 300 characters: cutting first would spend three of them on the
  // opening tag and leave 297 letters. Of the `_server_messages`, JSON texts inside a JSON list, A
  // and B are joined by a space and the bare 7 adds nothing. A 401 with an HTML page isn't
  // reported as an ended session, although an empty 401 is.
  it.each<[string, Answer, string]>([
    ['nothing answered', new NoAnswerError('timeout'), 'Orvanta could not load this data'],
    ['a page in a success', { body: '<html>' }, 'Orvanta could not load this data'],
    ['an answer that broke off', { body: '{"data":[1' }, 'Orvanta could not load this data'],
    ['an empty answer', { status: 502 }, 'Orvanta could not load this data (returned 502)'],
    ['a refused right', { status: 403 }, 'You do not have permission to view this data'],
    [
      'a refused right by its name',
      { status: 417, body: { exception: 'server.exceptions.PermissionError: x', message: 'Not yours' } },
      'Not yours',
    ],
    ['a long refusal with markup', { status: 403, body: { message: `<b>${'x'.repeat(400)}</b>` } }, 'x'.repeat(300)],
    [
      'an ended session',
      { status: 401, body: { exc_type: 'AuthenticationError' } },
      'Your Orvanta session has expired. Please sign in again.',
    ],
    ['an ended session, without a word', { status: 401 }, 'Your Orvanta session has expired. Please sign in again.'],
    ['a firewall', { status: 401, body: '\n<!doctype html>' }, 'Orvanta could not load this data (returned 401)'],
    [
      'an exception',
      { status: 409, body: { exception: 'server.exceptions.ValidationError: Posting date is required' } },
      'Posting date is required',
    ],
    ['markup', { status: 409, body: { errors: [{ message: '<b>Too late</b>' }] } }, 'Too late'],
    [
      'several messages',
      { status: 409, body: { _server_messages: JSON.stringify(['{"message":"A"}', '{"message":"B"}', '7']) } },
      'A B',
    ],
    [
      'only a traceback',
      { status: 409, body: { message: 'Traceback (most recent call last)', exc_type: 'TypeError' } },
      'The server rejected this request (TypeError)',
    ],
  ])('tells the user of %s', async (_name, answer, sentence) => {
    await expect(setUp([answer]).client.request(request)).rejects.toMatchObject({ message: sentence })
  })

  // The wording doesn't decide the kind: `No permission type` in a ValidationError is declined,
  // not refused. A 500 that names an exception counts as declined, while an HTML page under 401
  // counts as unavailable.
  it.each<[string, Answer, FailureKind]>([
    [
      'a right refused in any words',
      { status: 403, body: { message: 'Insufficient Privilege for Customer' } },
      'refused',
    ],
    ['an ended session', { status: 401, body: { exc_type: 'AuthenticationError' } }, 'refused'],
    ['no answer', new NoAnswerError('timeout'), 'unavailable'],
    ['somebody in between', { status: 401, body: '<html>' }, 'unavailable'],
    ['a site in maintenance', { status: 503, body: { exc_type: 'SessionStopped' } }, 'unavailable'],
    [
      'a mistake in the request',
      { status: 409, body: { exception: 'ValidationError: No permission type' } },
      'declined',
    ],
    ['a refusal in words alone', { status: 417, body: { message: 'Posting date is required' } }, 'declined'],
    ['a fault of the site', { status: 500, body: { exc_type: 'KeyError' } }, 'declined'],
  ])('gives the screens the kind of %s', async (_name, answer, kind) => {
    const failure = await setUp([answer])
      .client.request(request)
      .catch((caught: unknown) => caught)
    expect(failureKind(failure)).toBe(kind)
  })

  it('tries the second route once after the known rejections', async () => {
    const { client, sent } = setUp([rejected, { body: { message: 7 } }])
    expect(await client.request(request)).toBe(7)
    expect(sent[1]?.url).toContain('/api/v2/method/orvanta.desktop_api.lamps')

    // When both routes reject, the second rejection is the one the user reads, and no third
    // request follows.
    const again = setUp([rejected, { ...rejected, body: { ...rejected.body, message: 'No date' } }])
    await expect(again.client.request(request)).rejects.toMatchObject({ message: 'No date' })
    expect(again.sent).toHaveLength(2)
  })

  it.each<[string, Answer, string, ApiClientOptions?]>([
    ['another exception', { status: 500, body: { exc_type: 'KeyError' } }, request.path],
    ['another path', rejected, '/files/x'],
    ['a client without the second route', rejected, request.path, { routeFallback: false }],
  ])('sends nothing twice for %s', async (_name, answer, path, options) => {
    // A second answer is scripted although none should be used: a wrong retry would then get it
    // instead of the expected failure.
    const { client, sent } = setUp([answer, { body: 1 }], options)
    await expect(client.request({ method: 'GET', path })).rejects.toThrow('rejected this request')
    expect(sent).toHaveLength(1)
  })

  it('survives a renewal and goes on with the renewed token', async () => {
    // The session is replaced while the first attempt is on its way. Its scope stays the same, so
    // the second attempt may go, and it uses the site object made for the new token.
    const { client, sent } = setUp([rejected, { body: { data: 'done' } }], {}, client => client.configure(renewed))
    expect(await client.request(request)).toBe('done')
    expect(sent[1]?.headers).toMatchObject({ Authorization: 'Bearer second' })
  })

  it.each([
    ['a sign-out', null],
    ['other rights', promoted],
  ])('keeps an answer and a failure from whoever is signed in after %s', async (_name, next) => {
    // A success and a failure are both tried, since the client checks the session on either way
    // out.
    for (const answer of [{ body: 1 }, { status: 500 }]) {
      const { client } = setUp([answer], {}, client => client.configure(next))
      // The screens must not take it for a change that wasn't made.
      await expect(client.request(request)).rejects.toMatchObject({
        message: 'Your Orvanta session changed. Try the operation again.',
        kind: 'unavailable',
      })
    }
  })

  it('looks first for a record whose answer was kept back after other rights', async () => {
    // The first creation reaches the site, but the change of rights holds its answer back. The
    // outcome therefore stays open, and the same input goes to `find` the second time, without
    // another request.
    const { client, sent } = setUp([{ body: 1 }], {}, client => client.configure(promoted))
    const make = () =>
      client.createOnce(
        'lamp',
        () => client.request(request),
        async () => 'found',
      )
    await expect(make()).rejects.toThrow('Your Orvanta session changed. Try the operation again.')
    expect(await make()).toBe('found')
    expect(sent).toHaveLength(1)
  })

  it('forgets prepared documents with the scope, not with the token', () => {
    const { client } = setUp([])
    // Configuring in `setUp` has already moved the counter, so the test compares with the value
    // read here instead of a fixed number.
    const { generation } = client.pdfs
    client.configure(renewed)
    expect(client.pdfs.generation).toBe(generation)
    client.configure(promoted)
    expect(client.pdfs.generation).toBe(generation + 1)
  })
})

describe('files of a workspace', () => {
  // A bare percent sign, blanks beside encoded blanks, and a name that merely begins with two dots
  // are accepted, and the address stays on the site's origin.
  it.each(['/files/report.pdf', '/private/files/a b%20c.pdf', '/files/50% off.pdf', '/files/2026/..hidden'])(
    'finds %j',
    fileUrl => {
      expect(new URL(workspaceFileUrl('https://acme.test', fileUrl)).origin).toBe('https://acme.test')
    },
  )

  // Parsing an address drops the tab between two dots, reads a backslash as a slash and treats
  // `%2e` as a dot, so such spellings end as a step to the parent folder. `%2f` and `%5c` stay
  // encoded, so the parsed path alone would not show the step. The two addresses with a host of
  // their own would leave the site.
  it.each([
    '/api/method/x',
    '/files/',
    '/files/x?y',
    '/files/x#y',
    '/files/a/../../api/method/x',
    '/files/%2e%2e/api/method/x',
    '/files/.%2E/api/method/x',
    '/files/.\t./api/method/x',
    '/files/..%2fapi/method/x',
    '/files/%2e%2e%5capi/method/x',
    '/files/..\\api',
    '//files.test/files/x',
    'https://other.test/files/x',
    null,
  ])('refuses %j before anything is sent', async fileUrl => {
    const { client, sent } = setUp([])
    await expect(client.downloadFile(fileUrl as string)).rejects.toThrow(
      'That file cannot be downloaded from your workspace',
    )
    expect(sent).toEqual([])
  })

  // The content type is compared without regard to case, as `text/HTML` shows. An empty file is
  // declined, a page in place of a file is unavailable, and of these answers only the 404 means
  // that the file is gone.
  it.each<[Answer, string, FailureKind]>([
    [{ body: '' }, 'Your workspace returned an empty file', 'declined'],
    [
      { body: '<html>', headers: { 'content-type': 'text/HTML; charset=utf-8' } },
      'Your workspace did not return this file',
      'unavailable',
    ],
    [{ status: 403 }, 'You do not have permission to download this file', 'refused'],
    [{ status: 404 }, 'This file is no longer in your workspace', 'gone'],
    [{ status: 500, body: { exc_type: 'KeyError' } }, 'Orvanta could not download this file', 'declined'],
    [new NoAnswerError('too-large'), 'Orvanta could not download this file', 'unavailable'],
  ])('reports %j', async (answer, message, kind) => {
    await expect(setUp([answer]).client.downloadFile('/files/x')).rejects.toMatchObject({ message, kind })
  })

  it('uploads on the second route too, whatever the client was told', async () => {
    // `routeFallback: false` concerns `request` alone; an upload is tried again on the second
    // route regardless.
    const { client, sent } = setUp([rejected, { body: { message: 'stored' } }], { routeFallback: false })
    const file = { field: 'file', name: 'a.txt', mimeType: 'text/plain', content: new TextEncoder().encode('hello') }
    expect(await client.uploadMultipart('/api/method/upload', { folder: 'Home' }, [file])).toBe('stored')
    expect(sent[1]?.url).toBe('https://acme.test/api/v2/method/upload')
    // The second attempt must carry the whole form again, the field as well as the file's content.
    const form = sent[1]?.body as FormData
    expect(form.get('folder')).toBe('Home')
    expect(await (form.get('file') as File).text()).toBe('hello')

    await expect(setUp([{ status: 413 }]).client.uploadMultipart('/x', {}, [file])).rejects.toThrow('over 45 MB')
  })
})

it('keeps the two back ends apart', async () => {
  const { client } = setUp([])
  expect(await client.vynShifts()).toEqual([])
  // `vynDocuments` throws at once instead of returning a rejected promise, hence the function
  // around the call.
  expect(() => client.vynDocuments()).toThrow('Vyn documents are not available for an Enterprise workspace')
  client.configure(pos)
  await expect(client.downloadFile('/files/x')).rejects.toThrow('not available for a Vyn POS session')
  await expect(client.uploadMultipart('/x', {}, [])).rejects.toThrow('not available for a Vyn POS session')
  // The site session passed here is no longer the one the client serves, so the scope check fails
  // before the library is reached.
  expect(() => client.vynDocuments(session)).toThrow('Your Orvanta session changed.')
  // It has no proof for the POS.
  await expect(client.vynShifts()).rejects.toThrow(SessionExpiredError)
  await expect(client.request(request)).rejects.toThrow(SessionExpiredError)
  client.configure(null)
  await expect(client.request(request)).rejects.toThrow(SessionExpiredError)
})
