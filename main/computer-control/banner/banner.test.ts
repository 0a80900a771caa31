import { expect, it, vi } from 'vitest'
import { createMemoryPlatform } from '../../../platform/memory/index.ts'
import type { ConsentRequest } from '../../../shared/computer-control/index.ts'
import { BannerWindow, parseBannerNavigation } from './banner-window.ts'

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
  expect(parseBannerNavigation(`orvanta-computer-control:${link}`)).toEqual(meaning)
})

it('shows names as text, and hands on what was chosen', async () => {
  const { windows, browser } = createMemoryPlatform()
  const [onStop, onConsent] = [vi.fn(), vi.fn()]
  const banner = new BannerWindow({ strip: options => windows.strip(options), onStop, onConsent })
  await banner.showBanner('<b>Calc</b>')
  expect(browser.strip?.html).toContain('It is working in &lt;b&gt;Calc&lt;/b&gt;.')
  browser.strip?.choose('orvanta-computer-control:stop')
  await banner.showConsent(request)
  const { html = '', height } = browser.strip ?? {}
  expect(height).toBe(128)
  expect(html).toContain('<b>&lt;i&gt;$&amp; &quot;Pay&quot;&lt;/i&gt;</b>')
  const links = [...html.matchAll(/href="([^"]+)"/g)].map(([, link = '']) => link)
  expect(links).toHaveLength(3)
  for (const link of links) browser.strip?.choose(link)
  expect(onConsent.mock.calls).toEqual(['allow_chat', 'allow_once', 'deny'].map(decision => ['a/b', decision]))
  expect(onStop).toHaveBeenCalledOnce()
  await banner.showConsent({ ...request, grantable: false })
  expect(browser.strip?.html).not.toContain('Allow for this chat')
  banner.hide()
  expect([browser.strip, banner.visible()]).toEqual([null, 'hidden'])
})
