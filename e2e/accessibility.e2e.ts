// What somebody meets who works by keys alone, or by ear.

import { beforeEach, expect, it } from 'vitest'
import { launchSignedIn, serve } from './harness.ts'
import { button, go, hasFocus, press } from './page-steps.ts'

const services = await serve({ today: '2026-03-31' })
beforeEach(() => services.switches.reset())

it('keeps the focus in the page: another page has it, and the entry after a deleted one', async () => {
  const { page } = await launchSignedIn(services, { workspace: 'acme' })
  await page.focus('nav a[href$="#/files"]')
  await press(page, 'Enter')
  await hasFocus(page, 'main')

  await button(page, 'Delete Opening hours.txt').wait()
  await page.focus('[aria-label="Delete Opening hours.txt"]')
  await press(page, 'Enter')
  await hasFocus(page, '[role=alertdialog] button')
  await press(page, 'Tab', 'Enter')
  await hasFocus(page, '[role=row] button[aria-label="Papers.zip"]')
  expect(await page.$('[aria-label="Delete Opening hours.txt"]')).toBeNull()

  await go(page, '/sales/new')
  await hasFocus(page, 'main [role=combobox][aria-expanded=false]')
})
