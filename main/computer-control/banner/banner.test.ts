/*
 * Checks the banner on a memory platform, where the strip keeps its HTML and a link can be chosen
 * by hand. Time comes from a clock that moves only when told to, so the waiting times are exact.
 * Link parsing is tested alone first, then the way from a question to its callback, and last the
 * rules on when a press counts.
 */
import { expect, it, vi } from 'vitest'
import { createMemoryPlatform } from '../../../platform/memory/index.ts'
import type { ConsentRequest } from '../../../shared/computer-control/index.ts'
import { ManualClock } from '../../core/manual-clock.ts'
import { BannerWindow, parseBannerNavigation } from './banner-window.ts'

/**
 * The slash in the id would split the link if it weren't encoded. The name holds markup, quotes
 * and $&, which a plain replacement text would read as the matched part.
 */
const request: ConsentRequest = {
  id: 'a/b',
  chat_id: 1,
  action_id: 2,
  tool: 'desktop_read',
  kind: 'observe',
  app: '<i>$& "Pay"</i>',
  summary: '',
  detail: null,
  grantable: true,
  requested_at: '',
}

it.each([
  ['stop', { kind: 'stop' }],
  ['stop/', null],
  ['consent/a%2Fb/deny/more', { kind: 'consent', id: 'a/b', decision: 'deny' }],
  ['consent//deny', null],
  ['consent/a/allow', null],
  ['consent/%/deny', null],
])('%s means %j', (link, meaning) => {
  // Parts after the decision are ignored, while an empty id, an unknown decision or a broken
  // escape such as a lone % gives null.
  expect(parseBannerNavigation(`orvanta-computer-control:${link}`)).toEqual(meaning)
})

it('shows names as text, and hands on what was chosen', async () => {
  const { windows, browser } = createMemoryPlatform()
  const [onStop, onConsent] = [vi.fn(), vi.fn()]
  const clock = new ManualClock()
  const banner = new BannerWindow({ clock, strip: options => windows.strip(options), onStop, onConsent })
  await banner.showBanner('<b>Calc</b>')
  expect(browser.strip?.html).toContain('It is working in &lt;b&gt;Calc&lt;/b&gt;.')
  browser.strip?.choose('orvanta-computer-control:stop')
  await banner.showConsent(request)
  const { html = '', height } = browser.strip ?? {}
  expect(height).toBe(128)
  expect(html).toContain('<b>&lt;i&gt;$&amp; &quot;Pay&quot;&lt;/i&gt;</b>')
  const links = [...html.matchAll(/href="([^"]+)"/g)].map(([, link = '']) => link)
  expect(links).toHaveLength(3)
  for (const link of links) {
    // An allowing answer needs a second since the question appeared and since the last press, so
    // the time has to pass anew before each link.
    await clock.pass(1_000)
    browser.strip?.choose(link)
  }
  // The id arrives decoded, as a/b.
  expect(onConsent.mock.calls).toEqual(['allow_chat', 'allow_once', 'deny'].map(decision => ['a/b', decision]))
  expect(onStop).toHaveBeenCalledOnce()
  await banner.showConsent({ ...request, grantable: false })
  expect(browser.strip?.html).not.toContain('Allow for this chat')
  banner.hide()
  expect([browser.strip, banner.visible()]).toEqual([null, 'hidden'])
})

it('takes leave only for a question that has stood for a second, and never where an answer was just pressed', async () => {
  const { windows, browser } = createMemoryPlatform()
  const clock = new ManualClock()
  const onConsent = vi.fn()
  const banner = new BannerWindow({ clock, strip: options => windows.strip(options), onStop: vi.fn(), onConsent })
  const ask = (id: string) => banner.showConsent({ ...request, id })
  const press = (id: string, decision: string) =>
    browser.strip?.choose(`orvanta-computer-control:consent/${id}/${decision}`)
  const isTurned = () => browser.strip?.html.includes('class="question turned"')

  await ask('one')
  expect(isTurned()).toBe(false)
  press('one', 'deny')
  await ask('two')
  // The second half of a double click, and then somebody who clicks and clicks.
  for (let click = 0; click < 10; click++) {
    // Ten presses 300 ms apart: the question stands for three seconds in the end, but no pause
    // between presses reaches one, so none of them counts.
    press('two', 'allow_chat')
    await clock.pass(300)
  }
  expect(onConsent.mock.calls).toEqual([['one', 'deny']])
  // The answer to the first question was pressed below its text and the second came at once, so
  // its answers moved to the top.
  expect(isTurned()).toBe(true)
  // Put in its place again, it is the same question.
  await clock.pass(700)
  await ask('two')
  // The last press lies 300 + 700 = 1_000 ms back, just enough. Showing the same id again did not
  // restart the time.
  press('two', 'allow_once')
  expect(onConsent.mock.lastCall).toEqual(['two', 'allow_once'])
  await ask('three')
  // The press just made was in the upper half, so answers below are out of its way again.
  expect(isTurned()).toBe(false)
})
