import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { Message, Variant } from '@jellybrick/dbus-next'
import type { PrintOutcome } from '../../index.ts'
import { Bus, type BusObject } from './bus.ts'

/**
 * The mock interface is the one dbusmock adds for steering a played service, not the one that
 * applications call.
 */
const NOTIFICATIONS: BusObject = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.DBus.Mock',
}
const LOGIN: BusObject = {
  name: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.DBus.Mock',
}
/**
 * The path ends in the id of the session that is added below, which is also the one in the
 * environment.
 */
const SESSION: BusObject = {
  name: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1/session/c1',
  interface: 'org.freedesktop.login1.Session',
}
const KEYRING: BusObject = {
  name: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
}
const DAEMON: BusObject = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}
const PORTAL = 'org.freedesktop.portal.Desktop'
const WATCHER = 'org.kde.StatusNotifierWatcher'

/**
 * An entry of the menu with its children nested inside, each wrapped in a variant.
 */
type Layout = [id: number, properties: Record<string, Variant>, children: Variant<Layout>[]]

/** The programs that the application may start, each noting what it was given. */
const programs: Record<string, string> = {
  'xdg-open': `printf '%s\\n' "$1" >> "$LOG/opened"`,
  'xdg-mime': `printf '%s\\n' "$*" >> "$LOG/mime"`,
  gdbus: `/bin/cat <&3 > "$LOG/printed"; printf '%s\\n' "$@" > "$LOG/print-call"
    if [ -e "$LOG/no-paper" ]; then echo 'No paper' >&2; exit 1; fi`,
}

/**
 * A desktop of its own: a private message bus with a real keyring, with notifications and the login service played
 * by python-dbusmock, and with a portal and a panel played here.
 */
export const startDesktop = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-desktop-'))
  const bin = join(folder, 'bin')
  const log = join(folder, 'log')
  const children: ChildProcess[] = []
  // The search path holds only the folder of scripts, so a program that isn't installed there
  // isn't found by name. That is why the script that copies its input calls cat by its full path.
  const environment: Record<string, string> = {
    HOME: folder,
    XDG_DATA_HOME: join(folder, 'data'),
    XDG_CONFIG_HOME: join(folder, 'config'),
    XDG_RUNTIME_DIR: join(folder, 'run'),
    XDG_SESSION_ID: 'c1',
    PATH: bin,
    LOG: log,
  }
  for (const path of [bin, log, environment.XDG_DATA_HOME ?? '']) await mkdir(path, { recursive: true })
  // Open to its owner alone, as a runtime folder has to be.
  await mkdir(environment.XDG_RUNTIME_DIR ?? '', { mode: 0o700 })

  const install = async (name: string, script: string) => {
    await writeFile(join(bin, name), `#!/bin/sh\n${script}\n`)
    await chmod(join(bin, name), 0o755)
  }
  for (const [name, script] of Object.entries(programs)) await install(name, script)

  // Starts a real program with the system's search path instead of the scripts' one. The
  // environment is copied at each call, so programs started after the bus also get its address.
  const run = (program: string, args: string[], input?: string) => {
    const child = spawn(program, args, {
      env: { ...environment, PATH: '/usr/bin:/bin' },
      stdio: ['pipe', 'pipe', 'ignore'],
    })
    children.push(child)
    // Closes the input even where there is none to give, so a program that reads to the end
    // doesn't wait for more.
    child.stdin.end(input)
    return child
  }
  // The daemon prints its address once it can be reached, so this also waits for the bus to be up.
  const [address] = await once(run('dbus-daemon', ['--session', '--nofork', '--print-address']).stdout, 'data')
  environment.DBUS_SESSION_BUS_ADDRESS = String(address).trim()
  // One bus plays both parts, so the login mock, which is started for the system bus, ends up on
  // the same one.
  environment.DBUS_SYSTEM_BUS_ADDRESS = environment.DBUS_SESSION_BUS_ADDRESS

  run('gnome-keyring-daemon', ['--unlock', '--foreground', '--components=secrets'], 'password')
  const capabilities = JSON.stringify({ capabilities: 'body body-markup actions inline-reply' })
  run('/usr/bin/python3', ['-m', 'dbusmock', '--template', 'notification_daemon', '-p', capabilities])
  run('/usr/bin/python3', ['-m', 'dbusmock', '--system', '--template', 'logind'])

  const bus = new Bus(environment.DBUS_SESSION_BUS_ADDRESS)
  const isOwned = async (name: string) => (await bus.call(DAEMON, 'NameHasOwner', 's', [name]))[0] === true
  for (const name of [NOTIFICATIONS.name, LOGIN.name, 'org.freedesktop.secrets']) {
    // The services claim their names in their own time, and the calls that follow need them there.
    while (!(await isOwned(name))) await pause(20)
  }
  await bus.call(LOGIN, 'AddSession', 'ssusb', ['c1', 'seat0', process.getuid?.() ?? 0, 'someone', true])

  const { library, bus: connection } = await bus.connect()
  const { Message, Variant } = library
  // The mock itself sends the signal, so it comes from the owner of the name and passes the check
  // of the sender in bus.ts.
  const signal = (from: BusObject, owner: string, name: string, signature: string, values: Variant[]) =>
    bus.call(from, 'EmitSignal', 'sssav', [owner, name, signature, values])

  // Null stands for a dialog that is closed without a choice.
  let chosen: string[] | null = null
  let printing: PrintOutcome['kind'] | 'refused' = 'printed'
  const asked: { member: string; body: unknown[] }[] = []
  // A portal answers twice: at once with the path of a request, then with a signal from that path.
  // The path is made of the caller's name and its token: ":1.42" with the token "t1" gives a path
  // that ends in "/1_42/t1".
  const answer = (message: Message, code: number, results: Record<string, Variant>) => {
    const options = message.body.at(-1) as Record<string, Variant<string>>
    const sender = message.sender.slice(1).replaceAll('.', '_')
    const path = `/org/freedesktop/portal/desktop/request/${sender}/${options.handle_token?.value}`
    connection.send(Message.newMethodReturn(message, 'o', [path]))
    connection.send(Message.newSignal(path, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', [code, results]))
  }
  let item = ''
  // Every call that arrives here is noted, even one that is then left to the library by returning
  // false.
  connection.addMethodHandler(message => {
    asked.push({ member: message.member, body: message.body })
    if (message.member === 'OpenFile' || message.member === 'SaveFile') {
      const uris = chosen?.map(path => pathToFileURL(path).href)
      answer(message, uris ? 0 : 2, uris ? { uris: new Variant('as', uris) } : {})
    } else if (message.member === 'PreparePrint' && printing === 'refused') {
      connection.send(Message.newError(message, 'org.freedesktop.portal.Error.NotAllowed', 'Printing disabled'))
    } else if (message.member === 'PreparePrint') {
      // A print that is to fail is still accepted here; it fails later, when the gdbus script
      // finds the file no-paper.
      answer(message, printing === 'cancelled' ? 1 : 0, { token: new Variant('u', 7) })
    } else if (message.member === 'RegisterStatusNotifierItem') {
      item = String(message.body[0])
      connection.send(Message.newMethodReturn(message))
    } else return false
    return true
  })
  // The names are claimed only now that the handler is in place, so nobody finds them without an
  // answer behind them.
  await connection.requestName(PORTAL)
  await connection.requestName(WATCHER)

  // Made anew for each use, because the name is known only once the application has registered its
  // item.
  const icon = () => ({ name: item, path: '/StatusNotifierItem', interface: 'org.kde.StatusNotifierItem' })
  const menu = () => ({ name: item, path: '/StatusNotifierItem/Menu', interface: 'com.canonical.dbusmenu' })
  // Asks for the whole menu from its root, but returns the top entries alone. Those without a
  // label, such as separators, and disabled ones are left out; an entry that doesn't mention being
  // enabled counts as enabled.
  const choices = async () => {
    const [, layout] = (await bus.call(menu(), 'GetLayout', 'iias', [0, -1, []])) as [number, Layout]
    return layout[2].flatMap(({ value: [id, properties] }) =>
      properties.label && properties.enabled?.value !== false ? [{ id, label: String(properties.label.value) }] : [],
    )
  }
  // Each noted call is a pair of its time and its arguments. In the arguments of Notify, 3 is the
  // title, 4 the text and 7 the timeout.
  const notifyCalls = async () =>
    ((await bus.call(NOTIFICATIONS, 'GetMethodCalls', 's', ['Notify'])) as [[number, Variant[]][]])[0]

  return {
    environment,
    folder,
    /** What the portal and the panel were asked. */
    asked,
    install,
    // From then on the application finds no such program, as on a desktop that lacks it.
    remove: (name: string) => rm(join(bin, name), { force: true }),
    // An empty text means that the program hasn't written anything since the last time the log was
    // cleared.
    read: (name: string) => (existsSync(join(log, name)) ? readFileSync(join(log, name), 'utf8') : ''),
    // Empties the list in place, since the caller holds the same array. The file that makes
    // printing fail goes with the log folder.
    forget: async () => {
      asked.length = 0
      await rm(log, { recursive: true })
      await mkdir(log)
      await bus.call(NOTIFICATIONS, 'ClearCalls')
    },
    chooseFiles(paths: string[] | null) {
      chosen = paths
    },
    answerPrint(kind: PrintOutcome['kind'] | 'refused') {
      printing = kind
      if (kind === 'failed') writeFileSync(join(log, 'no-paper'), '')
    },
    /** Takes the portal and the panel away, or brings them back. */
    async serve(present: boolean) {
      // Only the names change hands. The connection and its handler stay, so the portal gives the
      // same answers after it comes back.
      for (const name of [PORTAL, WATCHER]) {
        if (present) await connection.requestName(name)
        else await connection.releaseName(name)
      }
    },
    notices: async () =>
      (await notifyCalls()).map(([, values]) => ({ title: String(values[3]?.value), body: String(values[4]?.value) })),
    /** After how many milliseconds each of them vanishes. 0: never; -1: as the desktop likes. */
    timeouts: async () => (await notifyCalls()).map(([, values]) => values[7]?.value),
    // The text matters only for a reply. Each signal carries the notice's id first and then its
    // one detail, as the signature says: "us" for an id and a text, "uu" for two numbers.
    async onNotice(id: number, act: 'click' | 'reply' | 'press' | 'dismiss', text: string) {
      const details = {
        click: ['ActionInvoked', 'us', new Variant('s', 'default')],
        press: ['ActionInvoked', 'us', new Variant('s', 'button')],
        reply: ['NotificationReplied', 'us', new Variant('s', text)],
        dismiss: ['NotificationClosed', 'uu', new Variant('u', 2)],
      } as const
      const [name, signature, detail] = details[act]
      await signal(NOTIFICATIONS, NOTIFICATIONS.name, name, signature, [new Variant('u', id), detail])
    },
    /** Another program of the session sends these: to all, and to each by itself. */
    async forge(signals: [from: string, member: string, signature: string, body: unknown[]][]) {
      // A connection of its own has another unique name, so what it sends doesn't come from the
      // owner of the name it claims.
      const stranger = new Bus(environment.DBUS_SESSION_BUS_ADDRESS)
      const { bus: sender } = await stranger.connect()
      // Names that begin with a colon belong to single connections. A signal addressed to one
      // reaches it even if it never asked for such signals, while the one without a destination
      // goes by the match rules.
      const [names] = (await stranger.call(DAEMON, 'ListNames')) as [string[]]
      for (const [from, member, signature, body] of signals)
        for (const destination of [undefined, ...names.filter(name => name.startsWith(':'))]) {
          // The path follows from the interface: "org.example.Thing" becomes "/org/example/Thing".
          const message = Message.newSignal(`/${from.replaceAll('.', '/')}`, from, member, signature, body)
          if (destination !== undefined) message.destination = destination
          sender.send(message)
        }
      // Answered once the bus has taken all of them.
      await stranger.call(DAEMON, 'GetId')
      stranger.close()
    },
    tray: {
      // Null once the item's owner has left the bus. Otherwise it is the title, third in the
      // tooltip's structure after an icon's name and its pixels.
      async tooltip() {
        if (!(await isOwned(item))) return null
        return ((await bus.property(icon(), 'ToolTip')) as string[])[2] ?? null
      },
      pixmap: async () => ((await bus.property(icon(), 'IconPixmap')) as [number, number, Buffer][])[0],
      click: async () => void (await bus.call(icon(), 'Activate', 'ii', [0, 0])),
      // A menu writes an underscore twice to show it once: "a__b" is read as "a_b".
      labels: async () => (await choices()).map(choice => choice.label.replaceAll('__', '_')),
      // Compares with the label as the menu sends it, so an underscore has to be given doubled
      // here.
      async choose(label: string) {
        const choice = (await choices()).find(each => each.label === label)
        await bus.call(menu(), 'Event', 'isvu', [choice?.id, 'clicked', new Variant('s', ''), 0])
      },
    },
    accessible: async () =>
      (await bus.property(
        { name: 'org.a11y.Bus', path: '/org/a11y/bus', interface: 'org.a11y.Status' },
        'IsEnabled',
      )) === true,
    // The alias leads to the path of the default keyring, which is what the lock call takes.
    async lockKeyring() {
      const [keyring] = await bus.call(KEYRING, 'ReadAlias', 's', ['default'])
      await bus.call(KEYRING, 'Lock', 'ao', [[keyring]])
    },
    lock: async (locked: boolean) => void (await bus.call(SESSION, 'SetLockedHint', 'b', [locked])),
    // True is what the login service says just before sleep, false after waking.
    sleep: async (asleep: boolean) =>
      void (await signal(LOGIN, 'org.freedesktop.login1.Manager', 'PrepareForSleep', 'b', [new Variant('b', asleep)])),
    async close() {
      bus.close()
      await Promise.all(
        children.map(async child => {
          // A program that has already ended sends no further exit event, and waiting for one
          // would never finish.
          if (child.exitCode !== null || child.signalCode !== null) return
          // Listens before the kill, so the exit can't be missed.
          const ended = once(child, 'exit')
          child.kill()
          await ended
        }),
      )
      // Comes after the programs have ended, since they may write to the folder until then.
      await rm(folder, { recursive: true, force: true })
    },
  }
}

export type Desktop = Awaited<ReturnType<typeof startDesktop>>
