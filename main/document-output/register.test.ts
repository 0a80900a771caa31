/*
 * Tests the document requests from the handler inwards, with a platform in memory, a scripted
 * session and a mocked API. `setUp` signs in a user who may see sales; most tests then let
 * something happen during the download, behind a dialog or while the session is renewed. What
 * counts is whether the document still reaches a window, a file or the printer, and which sentence
 * the user gets otherwise.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import type { PrintOutcome } from '../../platform/index.ts'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import type { RequestKey } from '../../shared/channels.ts'
import { quiet } from '../core/manual-clock.ts'
import { scriptedRequests } from '../core/scripted-requests.ts'
import { SessionExpiredError } from '../identity/index.ts'
import { type Outcome, scriptedSession } from '../session/scripted-broker.ts'
import { DocumentOutputs } from './document-outputs.ts'
import { registerDocumentOutput } from './register.ts'

const VIEW_CHANGED = 'Document output was canceled because this view changed.'
const SESSION_CHANGED = 'Your Orvanta session changed while preparing this document. Try again.'
const content = new TextEncoder().encode('%PDF-1.7')
const invoice = { doctype: 'Sales Invoice', name: 'SI-1' }

/**
 * The page is loaded before any request, since the guard compares later addresses with the one it
 * finds when a request arrives. `outputs` is built here and handed in, so that a test can occupy
 * it from outside.
 */
const setUp = async () => {
  const parts = scriptedSession()
  const platform = createMemoryPlatform()
  const { windows, dialogs, browser } = platform
  const window = windows.open({
    title: 'Orvanta',
    size: { width: 800, height: 600 },
    titleBar: 'system',
    onOpenWindow: () => {},
    mayNavigate: () => true,
  })
  await window.load('https://screens.test/#/sales')
  const { ask: send, requests } = scriptedRequests({ window })
  const api = {
    documentPdfOptions: vi.fn(async () => ({}) as never),
    downloadPdf: vi.fn(async () => ({ content, pdf: { filename: 'SI-1.pdf' } }) as never),
  }
  const { broker } = parts
  const outputs = new DocumentOutputs(broker)
  registerDocumentOutput(requests, { broker, outputs, api, windows, dialogs, liveWindow: () => window })
  await parts.signIn(parts.auth.issue('erpnext', 'ada', { permissions: ['dashboard', 'sales'] }))
  const ask = (key: RequestKey, input: unknown = invoice) => send(key, input)
  /** What happens while the PDF is being prepared. */
  const meanwhile = (happen: () => unknown) =>
    api.downloadPdf.mockImplementationOnce(async () => {
      // This runs inside the download, after the check that precedes it and before the one that
      // follows. It holds for one download only; the next gets the default answer.
      await happen()
      return { content, pdf: { filename: 'SI-1.pdf' } } as never
    })
  const renew = async () => broker.active && (await broker.renewActiveSession(broker.active))
  const changeRoute = () => window.load('https://screens.test/#/home')
  return { ...parts, api, ask, browser, changeRoute, meanwhile, outputs, platform, renew, window }
}
type SetUp = Awaited<ReturnType<typeof setUp>>

describe('a document', () => {
  it.each<[string, (all: SetUp) => unknown, string]>([
    ['the route changes', all => all.changeRoute(), VIEW_CHANGED],
    ['the page reloads', all => all.window.reload(), VIEW_CHANGED],
    ['the window closes', all => all.window.close(), VIEW_CHANGED],
    ['the user signs out', all => all.broker.logout(), SESSION_CHANGED],
    [
      'the same user signs in again',
      all => all.signIn(all.auth.issue('erpnext', 'ada', { permissions: ['dashboard', 'sales'] })),
      'Your session changed while preparing this document.',
    ],
  ])('goes nowhere when %s meanwhile', async (_name, happen, sentence) => {
    // Each kind of output needs a fresh set-up, because the event closes the window, changes its
    // page or replaces the session.
    for (const key of ['previewPdf', 'savePdf', 'printDocument'] as const) {
      const all = await setUp()
      all.meanwhile(() => happen(all))
      // A sign-out is noticed by the missing session. When the same user signs in again the scope
      // matches, so only the generation tells the two sessions apart, which gives that case a
      // sentence of its own.
      await expect(all.ask(key)).rejects.toThrow(sentence)
      expect(all.browser.pdfs).toEqual([])
      expect([...all.platform.calls.saveFile, ...all.platform.calls.print]).toEqual([])
    }
  })

  it.each(['pdfOptions', 'previewPdf', 'savePdf', 'printDocument'] as const)(
    'is left to the next view when that changes while the session is renewed: %s',
    async key => {
      const { api, ask, auth, changeRoute, outputs, renew } = await setUp()
      // A placeholder until the renewal asks for its answer; from then on, calling it ends the
      // wait.
      let answer = (_outcome: Outcome) => {}
      auth.answer = () => new Promise(resolve => (answer = resolve))
      const renewal = renew()
      // Gives the renewal time to reach its wait, so that the request below meets one in progress.
      await quiet()
      // The failure is caught at once and kept as text, because it is awaited only after several
      // other steps.
      const asked = ask(key).catch((failure: Error) => failure.message)
      // The request is already being watched here. If watching began after the renewal, the new
      // route would pass for the one that asked.
      await changeRoute()
      // What waits for the session keeps nothing else from leaving.
      await outputs.exclusively(quiet)
      const next = ask('previewPdf', { ...invoice, name: 'SI-2' })
      answer('ok')
      expect(await asked).toBe(VIEW_CHANGED)
      await next
      // Both lists are joined, so this also proves that SI-1 was never asked for, neither its
      // options nor its PDF.
      expect([...api.documentPdfOptions.mock.calls, ...api.downloadPdf.mock.calls]).toEqual([
        ['Sales Invoice', 'SI-2', {}],
      ])
      await renewal
    },
  )

  it('stays through a renewal and closes with the session', async () => {
    const { ask, browser, broker, meanwhile, renew } = await setUp()
    // The session is renewed once during the download and once more with the window open. Neither
    // may count as a change of session.
    meanwhile(renew)
    await ask('previewPdf')
    await renew()
    await quiet()
    expect(browser.pdfs).toHaveLength(1)
    await broker.logout()
    await quiet()
    expect(browser.pdfs).toEqual([])
  })

  it('comes after the renewal which the computer slept through', async () => {
    const { api, ask, auth, broker, clock, signIn } = await setUp()
    // The expiry lies in the past from the start, as after a sleep in which no renewal could run.
    const slept = auth.issue('vyn', 'ada', { permissions: ['dashboard', 'sales'], expiresAt: clock.in(-1) })
    await signIn(slept)
    api.downloadPdf.mockImplementationOnce(async () => {
      // A download that starts while the lapsed session is still the active one is refused as
      // expired.
      if (broker.active === slept) throw new SessionExpiredError()
      return { content, pdf: { filename: '7.pdf' } } as never
    })
    await ask('previewPdf', { ...invoice, name: '7' })
    expect(broker.active).not.toBeNull()
  })

  it('is neither saved nor printed when the view changed behind the dialog', async () => {
    const { ask, changeRoute, platform } = await setUp()
    const folder = await mkdtemp(join(tmpdir(), 'orvanta-save-test-'))
    // The route changes while the dialog is open, and a path comes back as if the user had chosen
    // one. Only a check after the dialog can keep the file from being written.
    vi.spyOn(platform.dialogs, 'saveFile').mockImplementation(async () => {
      await changeRoute()
      return join(folder, 'a.pdf')
    })
    await expect(ask('savePdf')).rejects.toThrow(VIEW_CHANGED)
    expect(await readdir(folder)).toEqual([])
    await rm(folder, { recursive: true })

    // The original is taken before the spy replaces it, so that the wrapper can still call it.
    const { print } = platform.dialogs
    vi.spyOn(platform.dialogs, 'print').mockImplementation((document, owner, mayPrint) =>
      print(document, owner, () => {
        // The address changes at the last moment, just before the platform asks whether it may
        // print. Without such a question the fallback is true, the job would go through, and the
        // test would fail.
        Object.assign(owner ?? {}, { url: 'https://screens.test/#/other' })
        return mayPrint?.() ?? true
      }),
    )
    await expect(ask('printDocument')).rejects.toThrow(VIEW_CHANGED)
  })

  it('comes one at a time, whoever makes it, and the next may follow a failure', async () => {
    const { ask, outputs, meanwhile } = await setUp()
    const second = 'Another document output is already in progress'
    // The place is taken by work that isn't an invoice at all, and a preview is refused all the
    // same. Reading the options is no output, so it goes through.
    await outputs.exclusively(async () => {
      await expect(ask('previewPdf')).rejects.toThrow(second)
      await ask('pdfOptions')
    })
    // The save is tried from within the print's own download, while printing holds the place. The
    // error that follows must free it again.
    meanwhile(async () => {
      await expect(ask('savePdf')).rejects.toThrow(second)
      throw new Error('no paper')
    })
    await expect(ask('printDocument')).rejects.toThrow('no paper')
    // False means that nothing was saved because no place was chosen; it also shows that the
    // request got as far as the dialog.
    expect(await ask('savePdf')).toBe(false)
  })

  it.each<[PrintOutcome, boolean | string]>([
    [{ kind: 'cancelled' }, false],
    [{ kind: 'failed', reason: 'Job Canceled' }, false],
    [{ kind: 'failed', reason: 'no ink' }, 'The invoice could not be printed: no ink'],
    [{ kind: 'failed', reason: '' }, 'The invoice could not be printed'],
  ])('of which printing ended as %j', async (outcome, answer) => {
    const { ask, platform } = await setUp()
    platform.script.print = outcome
    // Turning a failure into its message lets one comparison serve for both the boolean answers
    // and the sentences. The reason 'Job Canceled' counts as a cancellation, and an empty reason
    // leaves no dangling colon.
    const printed = ask('printDocument').catch((failure: Error) => failure.message)
    expect(await printed).toBe(answer)
  })

  // The user holds only the dashboard and sales permissions, so a Purchase Invoice fails on its
  // data scope, while a Quotation fails on its type.
  it.each<[RequestKey, object, string]>([
    ['pdfOptions', { ...invoice, refresh: true }, 'This PDF request is not supported.'],
    ['pdfOptions', { ...invoice, doctype: 'Quotation' }, 'This document cannot be printed or exported.'],
    ['savePdf', { ...invoice, name: '' }, 'This document cannot be exported'],
    ['previewPdf', { ...invoice, doctype: 'Quotation', extra: 1 }, 'This document cannot be printed'],
    ['printDocument', { ...invoice, doctype: 'Purchase Invoice' }, 'This Orvanta data scope is not available'],
  ])('is refused before anything is asked: %s %j', async (key, input, sentence) => {
    const { api, ask } = await setUp()
    await expect(ask(key, input)).rejects.toThrow(sentence)
    expect(api.downloadPdf).not.toHaveBeenCalled()
  })
})

describe.each(['vyn', 'erpnext'] as const)('a credential of %s that is refused', backend => {
  const refuse = async () => {
    throw new SessionExpiredError()
  }
  const signedIn = async () => {
    const all = await setUp()
    // Replaces the session from `setUp` with one of the backend under test.
    await all.signIn(all.auth.issue(backend, 'ada', { permissions: ['dashboard', 'sales'] }))
    return all
  }

  it('costs neither the document nor the session when it was replaced meanwhile', async () => {
    const { api, ask, auth, broker, browser, meanwhile, renew } = await signedIn()
    // The credential is renewed first and the old one refused afterwards. The second download then
    // uses the new one, so two downloads and a single refresh are expected.
    meanwhile(async () => {
      await renew()
      await refuse()
    })
    await ask('previewPdf')
    expect([api.downloadPdf.mock.calls.length, browser.pdfs.length]).toEqual([2, 1])
    expect(auth.calls.filter(call => call === 'refresh')).toHaveLength(1)
    expect(broker.active).not.toBeNull()
  })

  it('ends the session when no other helps', async () => {
    const { api, ask, broker } = await signedIn()
    // Every download is refused here, the one after the renewal too, so the session can't be kept.
    api.downloadPdf.mockImplementation(refuse)
    await expect(ask('previewPdf')).rejects.toThrow(SessionExpiredError)
    expect(broker.active).toBeNull()
  })
})

it('asks for no other document once the view has changed while its credential was renewed', async () => {
  const { api, ask, changeRoute, meanwhile, renew } = await setUp()
  meanwhile(async () => {
    await renew()
    await changeRoute()
    throw new SessionExpiredError()
  })
  await expect(ask('previewPdf')).rejects.toThrow(VIEW_CHANGED)
  // The check runs again before the repeated download, so the changed route stops it and the API
  // sees only the first one.
  expect(api.downloadPdf).toHaveBeenCalledOnce()
})
