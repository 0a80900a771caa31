/*
 * Runs the shared desktop suite against the in-memory desktop, seeded with one program whose
 * focused window carries the suite's page title and four elements.
 */
import type { FoundElement } from '../../shared/computer-control/index.ts'
import { describeDesktop, PAGE } from '../desktop.suite.ts'
import { createMemoryDesktop } from './desktop.ts'

/**
 * Fills in an enabled, unfocused element at depth 1, so a call names just what differs; `more` is
 * spread last and therefore wins over the defaults.
 */
const element = (role: string, name: string, more: Partial<FoundElement> = {}): FoundElement => ({
  role,
  name,
  value: null,
  secure: false,
  depth: 1,
  enabled: true,
  focused: false,
  locator: null,
  ...more,
})

describeDesktop('other programs in memory', async () => ({
  browser: { name: 'Browser' },
  desktop: createMemoryDesktop([
    {
      name: 'Browser',
      id: 'browser',
      windows: [
        {
          id: '0x2',
          title: PAGE.title,
          bounds: { x: 0, y: 0, width: 800, height: 600 },
          focused: true,
          minimized: false,
          elements: [
            element('heading', 'Trips'),
            element('entry', 'Name', { value: 'Ann' }),
            element('password text', 'Password', { secure: true }),
            element('push button', 'Send'),
          ],
        },
      ],
    },
  ]),
  close: async () => undefined,
}))
