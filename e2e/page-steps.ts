// What a person does on any page.

import type { Page } from 'puppeteer-core'
import { until } from './running-application.ts'

/** Waits for the text. */
export const shows = (page: Page, text: string) => page.locator(`::-p-text(${text})`).wait()

export const go = (page: Page, path: string) => page.evaluate(`location.hash = '${path}'`)
export const isAt = (page: Page, path: string) => until(path, () => page.url().endsWith(`#${path}`))

export const button = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"][role="button"])`)
export const field = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"][role="textbox"])`)
/** A field of one line or of several. */
export const control = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"]):is(input, textarea)`)

/** Waits until the keys reach such an element. What opens takes the focus a little after it is seen. */
export const hasFocus = (page: Page, selector: string) =>
  until(`the focus on ${selector}`, () =>
    page.evaluate(wanted => document.activeElement?.matches(wanted) ?? false, selector),
  )

/** One key after another; "Control+s" are two at once. */
export const press = async ({ keyboard }: Page, ...keys: string[]) => {
  for (const each of keys) {
    const [key, held] = each.split('+').reverse() as ['F', 'Control' | undefined]
    if (held) await keyboard.down(held)
    await keyboard.press(key)
    if (held) await keyboard.up(held)
  }
}
