/*
 * Opens a PDF from memory in a browser page, under an address that is answered by interception
 * alone. Interception is set up before the navigation, and the window is shown only after that
 * succeeds. The returned handle and the error message share one flag, set when the page is gone.
 */
import type { PdfWindow, Size } from '../../index.ts'
import { Listeners } from '../../listeners.ts'
import { type NativePage, onDisplay } from './host.ts'

const SIZE: Size = { width: 1040, height: 820 }
const ADDRESS = 'https://document.orvanta/'

/** Shows the document, and serves its window nothing else. */
export const openPdf = async (
  page: NativePage,
  { title, bytes }: { title: string; bytes: Uint8Array },
  owner: number | undefined,
): Promise<PdfWindow> => {
  const { session, display, window } = page
  const closed = new Listeners()
  let destroyed = false
  page.gone.then(() => {
    destroyed = true
    closed.emit()
  })
  // It is quickly opened again; the browser would show a page of its own in its place.
  page.crashed.add(() => page.close())
  // Encoding keeps the title in one path segment: "a/b#1" becomes "a%2Fb%231". The fragment added
  // below is not part of the intercepted `request.url`, so the comparison still matches.
  const url = `${ADDRESS}${encodeURIComponent(title)}`
  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    if (request.url === url) {
      session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'Content-Type', value: 'application/pdf' }],
        body: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64'),
      })
    } else if (/^https?:/.test(request.url)) {
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    } else {
      // Parts of the browser's own viewer.
      session.tell('Fetch.continueRequest', { requestId })
    }
  })
  session.tell('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
  session.tell('Page.enable')
  try {
    const { errorText } = await session.send('Page.navigate', { url: `${url}#toolbar=0&navpanes=0` })
    // A navigation that fails can still resolve, with the reason in `errorText`.
    if (errorText) throw new Error(errorText)
  } catch (failure) {
    page.close()
    // `destroyed` cannot change through the close just above, as promise callbacks run later; it
    // tells of an earlier end.
    throw new Error(destroyed ? 'The PDF window was closed.' : 'The PDF could not be shown.', { cause: failure })
  }
  session.tell('Page.resetNavigationHistory')
  display.resize(window, onDisplay(SIZE, await page.density))
  display.show(window, { titleBar: true, owner })
  return {
    // A getter, so that callers see the present state and not the one at opening.
    get destroyed() {
      return destroyed
    },
    close: () => page.close(),
    onClosed: listener => closed.add(listener),
  }
}
