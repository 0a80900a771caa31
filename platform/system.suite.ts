import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Notice, Platform, PrintOutcome } from './index.ts'

type System = Pick<
  Platform,
  'life' | 'dialogs' | 'opener' | 'vault' | 'notifications' | 'tray' | 'power' | 'shortcuts' | 'accessibility'
>

/** The desktop around the application, as a user and other programs act on it. */
interface Surroundings {
  system: System
  secondStart(args: string[]): Promise<unknown>
  chooseFiles(paths: string[] | null): void
  answerPrint(answer: PrintOutcome['kind']): void
  /** The addresses and paths that were handed to other programs. */
  opened(): string[]
  /** The notifications that the application has asked for, the oldest first. */
  notices(): Promise<Pick<Notice, 'title' | 'body'>[]>
  onNotice(act: 'click' | 'reply' | 'press' | 'dismiss', text?: string): Promise<void>
  tray: {
    tooltip(): Promise<string | null>
    click(): Promise<void>
    /** The labels that can be chosen, as the panel shows them. */
    labels(): Promise<string[]>
    choose(label: string): Promise<void>
  }
  lock(locked: boolean): Promise<void>
  sleep(asleep: boolean): Promise<void>
  /** The user presses Escape, wherever the focus is. */
  pressEscape(): Promise<void>
  /** Whether the user's settings ask programs to describe what they show. */
  accessible(): Promise<boolean>
  ended(): Promise<void>
  /** What the user was told of a failure. */
  failures(): Promise<string[]>
  close(): Promise<void>
}

/** What every platform owes the application, whatever it runs on. */
export const describeSystem = (name: string, create: () => Promise<Surroundings>): void => {
  describe(name, () => {
    let around: Surroundings
    let system: System
    beforeEach(async () => {
      around = await create()
      system = around.system
    })
    afterEach(() => around.close())

    it('asks listeners in order, stops at the one that holds, and then ends everything once and in order', async () => {
      const { life } = system
      const seen: string[] = []
      let holds = true
      life.onQuitRequest(() => seen.push('first'))
      life.onQuitRequest(request => {
        seen.push('second')
        if (holds) request.hold()
      })
      life.onQuitRequest(() => seen.push('third'))
      life.onQuit(async () => {
        await new Promise(resolve => setTimeout(resolve, 10))
        seen.push('end 1')
      })
      life.onQuit(() => Promise.reject(new Error('This one fails.')))
      life.onQuit(() => seen.push('end 3') as unknown as undefined)
      life.onQuit(() => seen.push('removed') as unknown as undefined)()

      life.quit()
      life.quit()
      expect(seen).toEqual(['first', 'second', 'first', 'second'])
      holds = false
      seen.length = 0
      life.quit()
      life.quit()
      await around.ended()
      life.quit()
      expect(seen).toEqual(['first', 'second', 'third', 'end 1', 'end 3'])
    })

    it('quits after all when the listener that held asks again before it returns', async () => {
      const { life } = system
      let ready = false
      life.onQuitRequest(request => {
        if (ready) return
        request.hold()
        ready = true
        life.quit()
      })
      life.quit()
      await around.ended()
    })

    it('tells why it fails, and ends', async () => {
      system.life.fail('Orvanta could not start.')
      system.life.fail('Nor could it end.')
      await around.ended()
      expect(await around.failures()).toEqual(['Orvanta could not start.'])
    })

    it('hears of a second start, also of one that came before it listened', async () => {
      const starts: string[][] = []
      expect(await system.life.claimSingleInstance()).toBe(true)
      await around.secondStart(['orvanta://auth/callback?code=ä b'])
      system.life.onSecondInstance(args => starts.push(args))
      await around.secondStart(['--orvanta-background'])
      await vi.waitFor(() => expect(starts).toEqual([['orvanta://auth/callback?code=ä b'], ['--orvanta-background']]))
    })

    it('answers the files that the user chose, or null', async () => {
      const { dialogs } = system
      const paths = ['/tmp/ä b #1%.png', '/tmp/two.PNG']
      around.chooseFiles(paths)
      const options = { filters: [{ name: 'Pictures', extensions: ['png'] }], multiple: true }
      expect(await dialogs.openFiles(options)).toEqual(paths)
      expect(await dialogs.saveFile({ suggested: '/tmp/ä.csv' })).toBe(paths[0])
      around.chooseFiles(null)
      expect(await dialogs.openFiles({ folders: true })).toBeNull()
      expect(await dialogs.saveFile({ suggested: 'report.csv' })).toBeNull()
    })

    it.each(['printed', 'cancelled', 'failed'] as const)('tells when printing has %s', async kind => {
      around.answerPrint(kind)
      const outcome = await system.dialogs.print({ title: "Invoice 'A\\1'", pdf: new TextEncoder().encode('%PDF-') })
      expect(outcome.kind).toBe(kind)
      if (outcome.kind === 'failed') expect(outcome.reason).not.toBe('')
    })

    it('does not print what is no longer wanted once the dialog is answered', async () => {
      around.answerPrint('printed')
      const paper = { title: 'Invoice', pdf: new TextEncoder().encode('%PDF-') }
      expect(await system.dialogs.print(paper, undefined, () => false)).toEqual({ kind: 'cancelled' })
    })

    it('opens web, mail and telephone addresses and nothing else', async () => {
      const { opener } = system
      for (const url of ['file:///etc/passwd', 'javascript:alert(1)', '--help', 'orvanta://auth', '']) {
        await expect(opener.url(url), url).rejects.toThrow('Only web, mail and telephone addresses can be opened.')
      }
      await opener.url('https://help.vyn.test/a b?c=$(id)')
      await opener.url('mailto:help@vyn.test?Subject=a%20b&attach=/etc/passwd&%61ttach=x&body=c')
      await opener.url('tel:+49%2030 1')
      expect(around.opened()).toEqual([
        'https://help.vyn.test/a%20b?c=$(id)',
        'mailto:help@vyn.test?Subject=a%20b&body=c',
        'tel:+49%2030 1',
      ])
      expect(await opener.path('/')).toBe('')
      expect(around.opened().at(-1)).toBe('/')
    })

    it('encrypts so that only unchanged bytes can be read back', async () => {
      const { vault } = system
      const text = JSON.stringify({ token: 'sécret €', long: 'x'.repeat(100_000) })
      expect(await vault.available()).toBe(true)
      const [one, other] = await Promise.all([vault.encrypt(text), vault.encrypt(text)])
      expect(await vault.decrypt(one)).toBe(text)
      expect(one).not.toEqual(other)
      expect(Buffer.from(one).includes('token')).toBe(false)
      const changed = Uint8Array.from(one, (byte, at) => (at === one.length - 1 ? byte ^ 1 : byte))
      await expect(vault.decrypt(changed)).rejects.toThrow()
      await expect(vault.decrypt(one.subarray(0, 20))).rejects.toThrow()
    })

    it('shows a notification and tells what the user does with it', async () => {
      const done: string[] = []
      const notice = { title: 'Vyn AI needs your answer', body: 'Is 1 < 2 & <b>3</b>?' }
      const events = {
        clicked: () => done.push('clicked'),
        replied: (text: string) => done.push(text),
        pressed: () => done.push('pressed'),
        closed: () => done.push('closed'),
      }
      expect(await system.notifications.available()).toBe(true)
      const offers = { reply: { placeholder: 'Your answer' }, button: 'Give feedback' }
      await system.notifications.show({ ...notice, ...offers }, events)
      expect(await around.notices()).toEqual([notice])
      await around.onNotice('click')
      await around.onNotice('reply', 'yes')
      await around.onNotice('press')
      await around.onNotice('dismiss')
      await vi.waitFor(() => expect(done).toEqual(['clicked', 'yes', 'pressed', 'closed']))
    })

    it('keeps an icon in the tray whose click and menu work', async () => {
      const done: string[] = []
      const state = {
        tooltip: 'Orvanta — background AI',
        icon: '/nowhere.png',
        click: () => done.push('icon'),
        menu: [
          { label: 'Open Orvanta', click: () => done.push('open') },
          { label: 'Pause_it', enabled: false, click: () => done.push('pause') },
          { type: 'separator' as const },
          { label: 'Quit Orvanta', click: () => done.push('quit') },
        ],
      }
      expect(await system.tray.set(state)).toBe(true)
      expect(await around.tray.tooltip()).toBe('Orvanta — background AI')
      expect(await around.tray.labels()).toEqual(['Open Orvanta', 'Quit Orvanta'])
      await around.tray.click()
      await around.tray.choose('Quit Orvanta')
      expect(done).toEqual(['icon', 'quit'])
      expect(await system.tray.set({ ...state, tooltip: 'Other', menu: [] })).toBe(true)
      expect(await around.tray.tooltip()).toBe('Other')
      expect(await around.tray.labels()).toEqual([])
      await system.tray.set(null)
      await vi.waitFor(async () => expect(await around.tray.tooltip()).toBeNull())
    })

    it('tells of the screen lock and of sleep until it is stopped', async () => {
      const seen: string[] = []
      const stops = (['lock', 'unlock', 'suspend', 'resume'] as const).map(event =>
        system.power.on(event, () => seen.push(event)),
      )
      await around.lock(true)
      await around.lock(false)
      await around.sleep(true)
      await around.sleep(false)
      await vi.waitFor(() => expect(seen).toEqual(['lock', 'unlock', 'suspend', 'resume']))
      for (const stop of stops.slice(0, 3)) stop()
      await around.lock(true)
      await around.lock(false)
      await around.sleep(true)
      await around.sleep(false)
      await vi.waitFor(() => expect(seen).toHaveLength(5))
      expect(seen.at(-1)).toBe('resume')
    })

    it('hears the Escape key wherever it is pressed, once for each press, until it is given back', async () => {
      const { shortcuts } = system
      const pressed = vi.fn()
      expect(await shortcuts.register('Escape', pressed)).toBe(true)
      expect(await shortcuts.register('Escape', vi.fn())).toBe(false)
      await around.pressEscape()
      await vi.waitFor(() => expect(pressed).toHaveBeenCalledOnce())
      await around.pressEscape()
      await vi.waitFor(() => expect(pressed).toHaveBeenCalledTimes(2))
      shortcuts.unregister('Escape')
      await around.pressEscape()
      expect(await shortcuts.register('Escape', vi.fn())).toBe(true)
      shortcuts.unregister('Escape')
      expect(pressed).toHaveBeenCalledTimes(2)
    })

    it('has programs describe what they show only while that is wanted', async () => {
      expect(await around.accessible()).toBe(false)
      await system.accessibility.use(true)
      await system.accessibility.use(true)
      expect(await around.accessible()).toBe(true)
      await system.accessibility.use(false)
      expect(await around.accessible()).toBe(false)
    })
  })
}
