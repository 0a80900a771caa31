/*
 * Puts questions about opening, saving, confirming and printing to the user of a Linux desktop.
 * Files are chosen through the desktop portal on the message bus, or through zenity where there is
 * no portal; confirmations go to zenity alone. Printing first writes the document to a file
 * without a name, then lets the portal choose the printer and passes the open file to gdbus, or to
 * lp where there is no portal. A cancelled choice stays apart from a failure, which throws or, in
 * printing, becomes a failed outcome.
 */
import { type FileHandle, mkdtemp, open, rm } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { errorText } from '../../../shared/failures.ts'
import { READING_MS } from '../../../shared/reading-time.ts'
import type { NativeWindow } from '../../browser.ts'
import type { Dialogs, FileFilter, OpenFileOptions, PrintOutcome, SaveFileOptions } from '../../index.ts'
import type { Bus } from './bus.ts'
import { askPortal, NoPortalError, unwrap, WithheldDialogError } from './portal.ts'
import { isMissing, type Programs } from './programs.ts'

interface DialogsOptions {
  bus: Bus
  programs: Programs
  nativeWindow: NativeWindow
  temporary: string
}

/** Dialogs match names by letter case, people don't. */
const patterns = ({ extensions }: FileFilter): string[] =>
  [...new Set(extensions.flatMap(ending => [`*.${ending.toLowerCase()}`, `*.${ending.toUpperCase()}`]))].map(pattern =>
    pattern === '*.*' ? '*' : pattern,
  )

const readPaths = (results: Record<string, unknown>): string[] =>
  (unwrap(results.uris) as string[]).map(address => fileURLToPath(address))

/** Separates the paths that zenity answers; no path holds an empty segment followed by this name. */
const SEPARATOR = '//orvanta-next//'

const printFailure = (text: string): PrintOutcome => ({ kind: 'failed', reason: text.trim() || 'unknown reason' })

/** How long a dialog may take to come up. */
const OPENING_MS = 500

export const createDialogs = ({ bus, programs, nativeWindow, temporary }: DialogsOptions): Dialogs => {
  /** The desktop's own dialog, or else zenity's. Null: cancelled. */
  const choose = async (
    member: 'OpenFile' | 'SaveFile',
    options: OpenFileOptions & SaveFileOptions,
    owner: number | null,
  ): Promise<string[] | null> => {
    const title = options.title ?? (member === 'OpenFile' ? 'Open' : 'Save')
    const suggested = options.suggested ?? ''
    try {
      // A bus that can't be reached counts as a missing portal, so the catch below goes on to
      // zenity instead of failing.
      const { library } = await bus.connect().catch(cause => {
        throw new NoPortalError('There is no message bus.', { cause })
      })
      const { Variant } = library
      const details: Parameters<typeof askPortal>[1]['options'] = {}
      if (options.button) details.accept_label = new Variant('s', options.button)
      if (options.multiple) details.multiple = new Variant('b', true)
      if (options.folders) details.directory = new Variant('b', true)
      if (options.filters?.length) {
        // A filter named Images for png becomes ['Images', [[0, '*.png'], [0, '*.PNG']]], the
        // nesting that the signature a(sa(us)) demands.
        const filters = options.filters.map(filter => [filter.name, patterns(filter).map(pattern => [0, pattern])])
        details.filters = new Variant('a(sa(us))', filters)
      }
      if (suggested) details.current_name = new Variant('s', basename(suggested))
      // The folder goes as bytes with a closing zero, and only from an absolute path:
      // /home/a/b.txt gives the name b.txt and the folder /home/a, while b.txt alone gives just
      // the name.
      if (isAbsolute(suggested)) details.current_folder = new Variant('ay', Buffer.from(`${dirname(suggested)}\0`))
      const results = await askPortal(bus, { kind: 'FileChooser', member, owner, title, options: details })
      return results && readPaths(results)
    } catch (failure) {
      // Only a missing portal leads on to zenity. A null has already returned as a cancellation,
      // so whoever cancels isn't asked a second time.
      if (!(failure instanceof NoPortalError)) throw failure
    }

    const words = ['--file-selection', `--title=${title}`, `--separator=${SEPARATOR}`]
    if (owner !== null) words.push('--modal', `--attach=${owner}`)
    if (member === 'SaveFile') words.push('--save', '--confirm-overwrite')
    if (options.multiple) words.push('--multiple')
    if (options.folders) words.push('--directory')
    if (suggested) words.push(`--filename=${suggested}`)
    // Zenity divides the name from the patterns at a bar, so a bar inside the name becomes a
    // space.
    for (const filter of options.filters ?? []) {
      words.push(`--file-filter=${filter.name.replaceAll('|', ' ')} | ${patterns(filter).join(' ')}`)
    }
    const { code, output, errors } = await programs.run('zenity', words).catch(failure => {
      throw isMissing(failure) ? new Error('This desktop offers no file dialog.') : failure
    })
    // Only the one line break that ends the output goes. After that /tmp/a//orvanta-next///tmp/b
    // splits into /tmp/a and /tmp/b.
    if (code === 0) return output.replace(/\n$/, '').split(SEPARATOR)
    if (code === 1) return null
    throw new Error(`The file dialog failed: ${errors.trim() || code}`)
  }

  /** The token of the printer and settings that the user chose; null: cancelled. */
  const preparePrint = async (title: string, owner: number | null): Promise<number | null> => {
    const results = await askPortal(bus, {
      kind: 'Print',
      member: 'PreparePrint',
      owner,
      title,
      between: { signature: 'a{sv}a{sv}', body: [{}, {}] },
      options: {},
    })
    // A token of 0 stays apart from a cancellation, since print compares with null alone.
    return results && Number(unwrap(results.token))
  }

  /** Before the document is written its file has lost its name: however the application ends, none stays behind. */
  const nameless = async (pdf: Uint8Array): Promise<FileHandle> => {
    const folder = await mkdtemp(join(temporary, 'orvanta-print-'))
    let file: FileHandle
    try {
      // The x refuses a file that already exists, and the + lets the same descriptor be read after
      // the name is gone.
      file = await open(join(folder, 'document.pdf'), 'wx+', 0o600)
    } finally {
      // This runs even when opening fails. On Linux an open descriptor keeps the content after its
      // name is removed.
      await rm(folder, { recursive: true, force: true })
    }
    try {
      // Writing at a position leaves the file's own at its beginning, where the printer reads on.
      for (let at = 0; at < pdf.length; ) at += (await file.write(pdf, at, pdf.length - at, at)).bytesWritten
      return file
    } catch (failure) {
      // The caller never gets this handle, so it has to be closed here.
      await file.close()
      throw failure
    }
  }

  /** The document itself goes as a file descriptor, which only a program of the system can send. */
  const printByPortal = async (title: string, file: FileHandle, token: number): Promise<PrintOutcome> => {
    // Gdbus reads its arguments as GVariant text, so quotes and backslashes are escaped: it's
    // becomes 'it\'s', and a line break becomes a space.
    const quoted = `'${title.replaceAll(/[\u0000-\u001f]/g, ' ').replace(/[\\']/g, '\\$&')}'`
    const to = ['--dest', 'org.freedesktop.portal.Desktop', '--object-path', '/org/freedesktop/portal/desktop']
    const method = ['--method', 'org.freedesktop.portal.Print.Print']
    // The 3 is the file's number in the started program, which lp below reads as /dev/fd/3, while
    // file.fd is its number here. Token 7 is written as {'token': <uint32 7>}.
    const words = ["''", quoted, '3', `{'token': <uint32 ${token}>}`]
    const { code, errors } = await programs.run('gdbus', ['call', '--session', ...to, ...method, ...words], file.fd)
    return code === 0 ? { kind: 'printed' } : printFailure(errors)
  }

  return {
    async confirm({ title, text, yes, no }, owner) {
      // It reads "\\n" and the like as what they stand for.
      const words = ['--question', '--no-markup', '--default-cancel', `--title=${title}`]
      words.push(`--text=${text.replaceAll('\\', '\\\\')}`, `--ok-label=${yes}`, `--cancel-label=${no}`)
      if (owner) words.push('--modal', `--attach=${nativeWindow(owner)}`)
      // The clock starts before zenity does, so the limit below includes the time for coming up.
      const asked = performance.now()
      const { code, errors } = await programs.run('zenity', words).catch(failure => {
        throw isMissing(failure) ? new Error('This desktop offers no dialog for the question.') : failure
      })
      if (code !== 0 && code !== 1) throw new Error(`The question could not be asked: ${errors.trim() || code}`)
      // A yes that comes sooner than both times together, for instance after 400 ms, counts as no.
      return code === 0 && performance.now() - asked >= OPENING_MS + READING_MS
    },
    openFiles: (options, owner) => choose('OpenFile', options, owner ? nativeWindow(owner) : null),
    async saveFile(options, owner) {
      const paths = await choose('SaveFile', options, owner ? nativeWindow(owner) : null)
      return paths?.[0] ?? null
    },
    // mayPrint is asked after the dialog and again before lp, because its answer may change while
    // the user chooses.
    async print({ title, pdf }, owner, mayPrint = () => true) {
      let file: FileHandle | undefined
      try {
        file = await nameless(pdf)
        try {
          const token = await preparePrint(title, owner ? nativeWindow(owner) : null)
          // Without this await the finally block would close the file while gdbus still needs it,
          // and a failure would miss the catch below.
          return token === null || !mayPrint() ? { kind: 'cancelled' } : await printByPortal(title, file, token)
        } catch (failure) {
          // The plain printer asks nothing, so it prints only where there is nobody who could ask.
          if (!(failure instanceof NoPortalError) || failure instanceof WithheldDialogError) throw failure
        }
        if (!mayPrint()) return { kind: 'cancelled' }
        const { code, errors } = await programs.run('lp', ['-t', title, '--', '/dev/fd/3'], file.fd)
        return code === 0 ? { kind: 'printed' } : printFailure(errors)
      } catch (failure) {
        if (isMissing(failure)) return printFailure('This computer has no printing service.')
        return printFailure(errorText(failure))
      } finally {
        await file?.close()
      }
    },
  }
}
