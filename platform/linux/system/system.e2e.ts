/*
 * Runs the Linux system against a desktop started for these tests: first through the suite handed
 * to `describeSystem`, then through cases that concern Linux alone. `create` builds a system
 * together with its facts, the messages it reports and a promise of its end; a case uses the one
 * from `beforeEach` or makes more, to play a next start or one that fails. The cases share one
 * desktop, so what one leaves there can reach the next: the fake `zenity` and `lp` are removed
 * again, and shown notices are counted.
 */
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { PNG } from 'pngjs'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { describeSystem } from '../../system.suite.ts'
import { createHands } from '../browser/input.fixture.ts'
import { type Desktop, startDesktop } from './desktop.fixture.ts'
import { createFacts, createLinuxSystem, type LinuxSystem } from './index.ts'
import { SingleInstance } from './instance.ts'
import type { DesktopPower } from './power.ts'

let desktop: Desktop
beforeAll(async () => {
  desktop = await startDesktop()
})
afterAll(() => desktop.close())

/**
 * `ended` resolves when the system calls `end`, so a case can await the end without the test
 * process going away. Whoever calls this also has to close the system, whose life listens for
 * signals on this very process.
 */
const create = (environment: Record<string, string | undefined> = desktop.environment) => {
  let end: () => void = () => undefined
  const ended = new Promise<void>(resolve => {
    end = resolve
  })
  const reports: string[] = []
  const facts = createFacts({
    version: '1.0.0',
    applicationRoot: desktop.folder,
    packaged: false,
    environment,
    arguments: [],
  })
  const system = createLinuxSystem({
    facts,
    report: (_level, message) => reports.push(message),
    // The same handle for any window. It turns up as `x11:1234` in hexadecimal for the portal and
    // as 4660 in decimal for `zenity`.
    nativeWindow: () => 0x1234,
    command: ['/usr/bin/node', '/opt/100%/main.js'],
    ready: async () => undefined,
    end: async () => end(),
  })
  return { system, facts, ended, reports }
}

/**
 * How many notices earlier cases have shown. The server's ids go on counting from case to case, so
 * the next notice has the id `noticesBefore + 1`; a case that shows some and doesn't add them here
 * makes later ones answer the wrong notice.
 */
let noticesBefore = 0

describeSystem('the system on a Linux desktop', async () => {
  await desktop.forget()
  const { system, facts, ended } = create({ ...desktop.environment, DISPLAY: process.env.DISPLAY })
  const hands = await createHands()
  const power = system.power as DesktopPower
  let shown: { title: string; body: string }[] = []
  return {
    system,
    async secondStart(args) {
      // Plays the second start within this process: the same user data folder leads it to the
      // first instance, so its claim has to fail.
      const other = new SingleInstance({
        userData: facts.userData,
        start: { arguments: args, folder: '/' },
        ending: () => false,
        report: () => undefined,
      })
      expect(await other.claim()).toBe(false)
    },
    chooseFiles: desktop.chooseFiles,
    answerPrint: desktop.answerPrint,
    opened: () => desktop.read('opened').trim().split('\n'),
    async notices() {
      shown = await desktop.notices()
      // The reverse of the escaping, with the ampersand last: `&amp;lt;` has to become `&lt;`
      // again, not `<`.
      const plain = (text: string) => text.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&')
      return shown.map(notice => ({ title: notice.title, body: plain(notice.body) }))
    },
    onNotice: (act, text = '') => desktop.onNotice(noticesBefore + 1, act, text),
    tray: desktop.tray,
    async lock(locked) {
      // A signal sent before the sources listen would be lost. `watching` is null until the first
      // `on`, so a case has to add its listener before it locks or sleeps.
      await power.watching
      await desktop.lock(locked)
    },
    async sleep(asleep) {
      await power.watching
      await desktop.sleep(asleep)
    },
    async pressEscape() {
      await hands.press('Escape')
      // Two presses within a millisecond, as no finger can do, are one to whoever knows them by their time.
      await pause(2)
    },
    accessible: desktop.accessible,
    ended: () => ended,
    failures: async () => (await desktop.notices()).map(({ body }) => body),
    async close() {
      hands.close()
      noticesBefore += (await desktop.notices()).length
      system.close()
    },
  }
})

describe('a Linux desktop', () => {
  let system: LinuxSystem
  let reports: string[]
  beforeEach(async () => {
    await desktop.forget()
    ;({ system, reports } = create())
  })
  afterEach(() => system.close())

  it('keeps the key in the keyring, so that the next start can read what this one wrote', async () => {
    const bytes = await system.vault.encrypt('a session')
    // Stands for the next start: it has a vault of its own and shares with the first system only
    // what the desktop keeps.
    const { system: next } = create()
    expect(await next.vault.decrypt(bytes)).toBe('a session')
    next.close()
  })

  it('stores nothing while the keyring is locked', async () => {
    // A desktop of its own, because locking the shared keyring would reach the other cases.
    const locked = await startDesktop()
    const { system: refused } = create(locked.environment)
    try {
      await locked.lockKeyring()
      expect(await refused.vault.available()).toBe(false)
      await expect(refused.vault.encrypt('a session')).rejects.toThrow('The keyring is locked.')
    } finally {
      refused.close()
      await locked.close()
    }
  })

  it.each(['SIGTERM', 'SIGINT', 'SIGHUP'] as const)('takes %s as a request to quit', async signal => {
    const { system: asked, ended } = create()
    const held = new Promise<void>(resolve => {
      // The listener holds the first request and removes itself at once. The second signal then
      // finds nobody who holds, and the quit runs through to `ended`.
      const stop = asked.life.onQuitRequest(request => {
        request.hold()
        stop()
        resolve()
      })
    })
    process.kill(process.pid, signal)
    await held
    process.kill(process.pid, signal)
    await ended
    asked.close()
  })

  it('lets a new start wait for its end while somebody holds the quit', async () => {
    const { system: asked, facts, ended } = create()
    expect(await asked.life.claimSingleInstance()).toBe(true)
    // This listener stays until `stop`, so the quit is asked for but can't finish, the state in
    // which a new start is told to wait.
    const stop = asked.life.onQuitRequest(request => request.hold())
    asked.life.quit()
    const start = connect(join(facts.userData, 'instance'))
    // A start speaks first, with one line of JSON; the newline marks its end.
    start.write(`${JSON.stringify({ arguments: [], folder: '/' })}\n`)
    expect(String(await once(start, 'data'))).toBe('ending\n')
    stop()
    asked.life.quit()
    await ended
    asked.close()
    // The closed connection is how the waiting start learns that the earlier instance has gone.
    await once(start, 'close')
  })

  it('asks the portal with owner, filters and suggestion', async () => {
    desktop.chooseFiles(['/a.csv'])
    const filters = [{ name: 'Tables', extensions: ['csv'] }]
    const owner = {} as never
    await system.dialogs.saveFile({ title: 'Export', suggested: '/home/ü/report.csv', filters }, owner)
    // The default makes an absent request fail at the comparison below instead of at the
    // destructuring.
    const [{ body } = { body: [] }] = desktop.asked
    expect(body.slice(0, 2)).toEqual(['x11:1234', 'Export'])
    // Only the file name of the suggestion is compared here. The one extension `csv` becomes two
    // patterns, in small and in capital letters.
    expect(body[2]).toMatchObject({
      current_name: { value: 'report.csv' },
      filters: {
        value: [
          [
            'Tables',
            [
              [0, '*.csv'],
              [0, '*.CSV'],
            ],
          ],
        ],
      },
    })
  })

  it('prints the document itself under its title', async () => {
    desktop.answerPrint('printed')
    const pdf = new TextEncoder().encode('%PDF-1.7 content')
    // Starts with a value that can't pass, so the empty list expected below also proves that
    // `mayPrint` was called. At that moment no copy of the document may lie in the temporary
    // folder.
    let copies: string[] = ['not looked']
    const mayPrint = () => {
      copies = readdirSync(tmpdir()).filter(name => name.startsWith('orvanta-print-'))
      return true
    }
    expect(await system.dialogs.print({ title: "It's \\ one", pdf }, undefined, mayPrint)).toEqual({ kind: 'printed' })
    expect(copies).toEqual([])
    expect(desktop.read('printed')).toBe('%PDF-1.7 content')
    // The title holds a quote and a backslash, and both must arrive escaped: unescaped, the quote
    // would end the string early.
    expect(desktop.read('print-call')).toContain("\n'It\\'s \\\\ one'\n3\n{'token': <uint32 7>}\n")
  })

  it('prints nothing unasked where the desktop refuses its dialog', async () => {
    desktop.answerPrint('refused')
    // A working printer command stands ready, so a fallback to it would leave `done` in `paper`. A
    // refused dialog may still appear, and printing past it would happen without the user's
    // consent.
    await desktop.install('lp', 'echo done > "$LOG/paper"')
    const paper = { title: 'Invoice', pdf: new TextEncoder().encode('%PDF-') }
    const reason = 'The desktop did not open its dialog.'
    expect(await system.dialogs.print(paper)).toEqual({ kind: 'failed', reason })
    expect(desktop.read('paper')).toBe('')
    await desktop.remove('lp')
  })

  it('leaves on the screen what waits for the user', async () => {
    await system.notifications.show({ title: 'Ready', body: '' }, {})
    await system.notifications.show({ title: 'Which one?', body: '', stays: true }, {})
    expect(await desktop.timeouts()).toEqual([-1, 0])
    noticesBefore += 2
  })

  it('believes nobody but the owners of the names, whoever sends the same signals', async () => {
    const heard: string[] = []
    const events = { clicked: () => heard.push('click'), replied: (text: string) => heard.push(text) }
    system.power.on('lock', () => heard.push('lock'))
    system.power.on('suspend', () => heard.push('suspend'))
    await (system.power as DesktopPower).watching
    await system.notifications.show({ title: 'Which one?', body: '', reply: { placeholder: '' } }, events)
    // The forged signals carry the id of the real notice, so only their sender can give them away.
    const id = ++noticesBefore
    await desktop.forge([
      ['org.freedesktop.Notifications', 'ActionInvoked', 'us', [id, 'default']],
      ['org.freedesktop.Notifications', 'NotificationReplied', 'us', [id, 'forged']],
      ['org.freedesktop.login1.Manager', 'PrepareForSleep', 'b', [true]],
      ['org.freedesktop.ScreenSaver', 'ActiveChanged', 'b', [true]],
      ['org.freedesktop.DBus', 'NameOwnerChanged', 'sss', ['org.freedesktop.Notifications', '', '']],
    ])
    // The real reply comes last: had a forgery been believed, `heard` would hold more than this
    // one. It also shows that the forged loss of the name's owner didn't cut off the true server.
    await desktop.onNotice(id, 'reply', 'typed')
    await vi.waitFor(() => expect(heard).toEqual(['typed']))
  })

  it('gives the panel a small icon', async () => {
    const icon = join(desktop.folder, 'icon.png')
    const image = new PNG({ width: 80, height: 80 })
    // Four bytes for each pixel, red, green, blue and opacity. With one colour throughout, scaling
    // from 80 to 40 can't change the values compared below.
    for (let at = 0; at < image.data.length; at += 4) image.data.set([10, 20, 30, 255], at)
    await writeFile(icon, PNG.sync.write(image))
    await system.tray.set({ tooltip: 'One', icon, menu: [], click: () => undefined })
    const [width, height, pixels] = (await desktop.tray.pixmap()) ?? []
    expect([width, height]).toEqual([40, 40])
    // The panel gets the opacity first: 10, 20, 30, 255 becomes 255, 10, 20, 30.
    expect([...(pixels ?? [])].slice(0, 4)).toEqual([255, 10, 20, 30])
  })

  it('registers links once and again only when the entry would change', async () => {
    const path = join(desktop.environment.XDG_DATA_HOME ?? '', 'applications/orvanta.desktop')
    await system.life.registerLinks('orvanta')
    const entry = await readFile(path, 'utf8')
    expect(entry).toContain('\nExec=/usr/bin/node /opt/100%%/main.js %u\n')
    expect(entry).toContain('\nMimeType=x-scheme-handler/orvanta;\n')
    // Finds the entry as it wants it and starts nothing. Only the first call and the one after the
    // file was overwritten run `xdg-mime`, which makes two lines in the log.
    await system.life.registerLinks('orvanta')
    await writeFile(path, 'other')
    await system.life.registerLinks('orvanta')
    expect(await readFile(path, 'utf8')).toBe(entry)
    const call = 'default orvanta.desktop x-scheme-handler/orvanta\n'
    // Registration resolves before `xdg-mime` has ended, so the log has to be waited for.
    await vi.waitFor(() => expect(desktop.read('mime')).toBe(call + call))
  })

  it('finishes the registration of links when the application ends at once', async () => {
    // With an entry that is up to date, `xdg-mime` would not be started at all.
    await rm(join(desktop.environment.XDG_DATA_HOME ?? '', 'applications'), { recursive: true, force: true })
    // The pause keeps the program running beyond `close`, which ends the dialogs but not what was
    // launched detached.
    await desktop.install('xdg-mime', '/bin/sleep 0.3; echo done > "$LOG/mime"')
    await system.life.registerLinks('orvanta')
    system.close()
    await vi.waitFor(() => expect(desktop.read('mime')).toBe('done\n'))
  })

  it('tells why a path could not be opened', async () => {
    expect(await system.opener.path(join(desktop.folder, 'missing'))).toBe('The file does not exist.')
    await desktop.install('xdg-open', 'exit 3')
    expect(await system.opener.path('/')).toBe('No program on this computer opens it.')
    await expect(system.opener.url('https://help.vyn.test')).rejects.toThrow('No program')
    // Three seconds outlast the opener's patience of two, so no exit code comes in time and the
    // path counts as opened.
    await desktop.install('xdg-open', 'exec /bin/sleep 3')
    expect(await system.opener.path('/')).toBe('')
  })

  describe('without portal and panel', () => {
    beforeEach(() => desktop.serve(false))
    afterEach(() => desktop.serve(true))

    it('asks a question in a dialog of the system', async () => {
      const question = { title: 'Orvanta', text: 'Use C:\\new?', yes: 'Allow', no: "Don't allow" }
      // The pause before the yes matters: the same exit code without it is taken for a no further
      // down.
      await desktop.install('zenity', `printf '%s\\n' "$@" > "$LOG/zenity"; /bin/sleep 1.6`)
      expect(await system.dialogs.confirm(question, {} as never)).toBe(true)
      // The backslash in `C:\new` arrives doubled, as `zenity` would otherwise read `\n` as a line
      // break.
      expect(desktop.read('zenity').split('\n')).toEqual(
        expect.arrayContaining(['--default-cancel', '--text=Use C:\\\\new?', '--ok-label=Allow', '--attach=4660']),
      )
      // Nobody reads that fast.
      await desktop.install('zenity', 'exit 0')
      expect(await system.dialogs.confirm(question)).toBe(false)
      await desktop.install('zenity', 'exit 1')
      expect(await system.dialogs.confirm(question)).toBe(false)
      // Neither yes nor no: the dialog never appeared, so the failure must surface instead of
      // passing for a refusal.
      await desktop.install('zenity', 'echo "cannot open display" >&2; exit 255')
      await expect(system.dialogs.confirm(question)).rejects.toThrow('cannot open display')
      await desktop.remove('zenity')
      await expect(system.dialogs.confirm(question)).rejects.toThrow('This desktop offers no dialog')
    })

    it('uses the plain file dialog and printer', async () => {
      const log = '"$LOG/zenity"'
      // Prints two paths with `//orvanta-next//` between them. The blank in one and the bar in the
      // other show that neither character splits a name.
      await desktop.install('zenity', `printf '%s\\n' "$@" > ${log}; printf '/a b//orvanta-next///c|d\\n'`)
      const filters = [{ name: 'Pictures', extensions: ['png'] }]
      const options = { title: 'Pick', filters, multiple: true }
      expect(await system.dialogs.openFiles(options, {} as never)).toEqual(['/a b', '/c|d'])
      expect(desktop.read('zenity').split('\n')).toEqual(
        expect.arrayContaining(['--title=Pick', '--attach=4660', '--multiple', '--file-filter=Pictures | *.png *.PNG']),
      )
      await desktop.install('zenity', 'exit 1')
      expect(await system.dialogs.saveFile({})).toBeNull()
      await desktop.install('zenity', 'echo "cannot open display" >&2; exit 255')
      await expect(system.dialogs.saveFile({})).rejects.toThrow('cannot open display')

      const paper = { title: '-one', pdf: new TextEncoder().encode('%PDF-') }
      // The arguments are `-t`, the title, `--` and the file, so `$4` is the document. It is
      // copied while `lp` runs, when the file must still exist.
      await desktop.install('lp', `printf '%s ' "$@" > "$LOG/lp"; /bin/cat "$4" > "$LOG/paper"`)
      expect(await system.dialogs.print(paper)).toEqual({ kind: 'printed' })
      expect(desktop.read('lp')).toMatch(/^-t -one -- \//)
      expect(desktop.read('paper')).toBe('%PDF-')
      await desktop.install('lp', 'echo "lp: Error - no default destination available." >&2; exit 1')
      expect(await system.dialogs.print(paper)).toEqual({
        kind: 'failed',
        reason: 'lp: Error - no default destination available.',
      })
      await desktop.remove('lp')
      await desktop.remove('zenity')
      expect((await system.dialogs.print(paper)).kind).toBe('failed')
      await expect(system.dialogs.openFiles({})).rejects.toThrow('This desktop offers no file dialog.')
    })

    it('has no tray', async () => {
      expect(await system.tray.set({ tooltip: '', icon: '', menu: [], click: () => undefined })).toBe(false)
    })
  })

  it.each([
    ['no bus at all', {}],
    ['an address where nobody listens', { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere/bus' }],
  ])('goes on calmly with %s', async (_what, address) => {
    // Neither a bus nor a program can be reached, so this shows which calls answer with a plain no
    // and which reject.
    const bare = {
      ...address,
      DISPLAY: ':987',
      HOME: desktop.folder,
      PATH: '/nowhere',
      DBUS_SYSTEM_BUS_ADDRESS: 'unix:path=/nowhere',
    }
    const { system: alone } = create(bare)
    expect(await alone.life.claimSingleInstance()).toBe(true)
    expect(await alone.vault.available()).toBe(false)
    await expect(alone.vault.encrypt('secret')).rejects.toThrow()
    expect(await alone.notifications.available()).toBe(false)
    await expect(alone.notifications.show({ title: 'One', body: '' }, {})).rejects.toThrow()
    expect(await alone.tray.set({ tooltip: '', icon: '', menu: [], click: () => undefined })).toBe(false)
    await expect(alone.dialogs.openFiles({})).rejects.toThrow('This desktop offers no file dialog.')
    await expect(alone.opener.url('https://help.vyn.test')).rejects.toThrow('xdg-open')
    expect(await alone.power.idleSeconds()).toBe(0)
    // Adding the listener starts the watching, and the stop is called at once. `watching` settles
    // even though no source can be reached, so awaiting it must not throw.
    alone.power.on('lock', () => undefined)()
    await (alone.power as DesktopPower).watching
    alone.life.showAbout()
    await alone.life.registerLinks('orvanta')
    alone.close()
  })

  it('waits until the user has read why it fails, unless it is told to end', async () => {
    // With `exec` the sleep takes the shell's place and is itself ended by the signal. As a child
    // of the shell it could live on and hold the output open, and the dialog would not count as
    // closed.
    await desktop.install('zenity', `printf '%s\\n' "$@" > "$LOG/zenity"; exec /bin/sleep 60`)
    const { system: failing, ended } = create()
    let over = false
    // A promise can't be asked whether it has settled, so a flag records it.
    void ended.then(() => {
      over = true
    })
    failing.life.fail('Orvanta could not start.')
    await vi.waitFor(() => expect(desktop.read('zenity')).toContain('--text=Orvanta could not start.'))
    expect(over).toBe(false)
    // The signal closes the dialog, which lets the quit that was waiting for the reader go on to
    // its end.
    process.kill(process.pid, 'SIGTERM')
    await ended
    failing.close()
    await desktop.remove('zenity')
  })

  it('shows the about panel once, by a notification where there is no dialog', async () => {
    system.life.setAbout({ name: 'Orvanta', version: '2.0', owner: '© 2026 Vyn' })
    system.life.showAbout()
    // Comes while the first panel is still on its way and is dropped, so a single notice is
    // expected.
    system.life.showAbout()
    await vi.waitFor(async () =>
      expect(await desktop.notices()).toEqual([{ title: 'Orvanta 2.0', body: '© 2026 Vyn' }]),
    )
    noticesBefore++
    expect(reports).toEqual([])
  })
})
