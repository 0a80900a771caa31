/*
 * Runs the shared system suite against the in-memory system, then checks how it refuses once
 * services are taken away. The suite's driver acts through three handles of the system: `script`
 * sets answers in advance, `happen` raises outside events, and `calls` and `notices` show what the
 * application did.
 */
import { expect, it } from 'vitest'
import { describeSystem } from '../system.suite.ts'
import { createMemorySystem, type MemorySystem } from './system.ts'

const create = () =>
  createMemorySystem({ facts: { home: '/home/one', version: '1.0.0' } as never, close: async () => undefined })

/**
 * Keeps the tray entries that can be chosen: those with a `click` whose `enabled` is true or left
 * out. Without a tray icon the list is empty.
 */
const choices = (system: MemorySystem) =>
  system.trayIcon?.menu.flatMap(item => ('click' in item && (item.enabled ?? true) ? item : [])) ?? []

describeSystem('the system in memory', async () => {
  const system = create()
  const { script, calls, happen, notices } = system
  return {
    system,
    secondStart: async args => happen.secondStart(args),
    // One choice serves both dialogs: the save dialog answers with the first path, or null when
    // there is none.
    chooseFiles(paths) {
      script.openFiles = paths
      script.saveFile = paths?.[0] ?? null
    },
    answerPrint(kind) {
      script.print = kind === 'failed' ? { kind, reason: 'No paper' } : { kind }
    },
    opened: () => [...calls.openUrl, ...calls.openPath],
    notices: async () => notices.map(({ title, body }) => ({ title, body })),
    async onNotice(act, text = '') {
      // Takes the oldest notification still showing; with none there, the optional calls below do
      // nothing.
      const [notice] = notices
      if (act === 'click') notice?.click()
      else if (act === 'reply') notice?.answer(text)
      else if (act === 'press') notice?.press()
      else notice?.dismiss()
    },
    tray: {
      tooltip: async () => system.trayIcon?.tooltip ?? null,
      click: async () => system.trayIcon?.click(),
      labels: async () => choices(system).map(item => item.label),
      choose: async label =>
        choices(system)
          .find(item => item.label === label)
          ?.click(),
    },
    lock: async locked => happen.power(locked ? 'lock' : 'unlock'),
    sleep: async asleep => happen.power(asleep ? 'suspend' : 'resume'),
    pressEscape: async () => void happen.shortcut('Escape'),
    accessible: async () => system.accessible,
    ended: () => system.ended,
    failures: async () => system.calls.fail,
    close: async () => undefined,
  }
})

it('refuses where a test takes a service away', async () => {
  const { script, vault, notifications, tray, happen } = create()
  // Sealed before the key is replaced, since the refusal to decrypt is what the next step expects.
  const sealed = await vault.encrypt('secret')
  happen.loseKey()
  await expect(vault.decrypt(sealed)).rejects.toThrow()
  // Changes the very object that the system reads on every call, so the refusals apply at once.
  Object.assign(script, { vault: false, notifications: false, tray: false })
  expect(await vault.available()).toBe(false)
  await expect(vault.encrypt('secret')).rejects.toThrow()
  expect(await notifications.available()).toBe(false)
  await expect(notifications.show({ title: 'One', body: '' }, {})).rejects.toThrow()
  expect(await tray.set({ tooltip: '', icon: '', menu: [], click: () => undefined })).toBe(false)
})
