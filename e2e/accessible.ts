// Holds what is on the screen to WCAG 2.2 AA, as far as a program can tell.

import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { Page } from 'puppeteer-core'

interface Violation {
  id: string
  nodes: { html: string; failureSummary: string }[]
}

/** What the checker leaves behind in the page. */
interface Checker {
  run(context: unknown, options: object): Promise<{ violations: Violation[] }>
}

const script = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

const layers = ':is([role=dialog], [role=alertdialog], [role=menu])'

/** Finds what is wrong with the page, or with the layer in front of it; nothing is an empty list. */
export const problemsOf = async (page: Page): Promise<string[]> => {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(script)
  return page.evaluate(async layer => {
    const { axe } = window as unknown as { axe: Checker }
    const front = [...document.querySelectorAll<HTMLElement>(layer)].at(-1) ?? document.body
    const { violations } = await axe.run(
      // What hands the focus on at a layer's edges is nothing to stop at.
      { include: [front], exclude: [['[data-base-ui-focus-guard]']] },
      {
        runOnly: ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa'],
        // It takes initials for words. The rule below is stricter.
        rules: { 'label-content-name-mismatch': { enabled: false } },
        resultTypes: ['violations'],
      },
    )

    const wordsIn = (node: Node): string => {
      if (node instanceof Text) return node.data
      if (!(node instanceof Element) || node.ariaHidden === 'true' || !node.checkVisibility()) return ''
      return [...node.childNodes].map(wordsIn).join(' ')
    }
    const plain = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase()
    // Whoever steers by voice says what can be read. A row is named for those who hear it.
    const renamed = [...front.querySelectorAll(':is(button, a)[aria-label]:not([role=row], [role=combobox])')].filter(
      control => !plain(control.ariaLabel ?? '').startsWith(plain(wordsIn(control))),
    )
    return [
      ...violations.flatMap(({ id, nodes }) =>
        nodes.map(({ html, failureSummary }) => `${id}: ${html.slice(0, 300)} ${failureSummary}`),
      ),
      ...renamed.map(({ outerHTML }) => `its name begins with other words: ${outerHTML.slice(0, 300)}`),
    ]
  }, layers)
}

/** Waits until nothing on the screen is still being read. */
export const everythingIsRead = (page: Page) =>
  page.waitForFunction(
    () => !/Loading [^…]{0,40}…/.test(document.body.textContent) && !document.querySelector('[aria-label^=Loading]'),
  )

export const closeLayers = async (page: Page): Promise<void> => {
  for (let left = 5; left > 0 && (await page.$(layers)); left--) {
    await page.keyboard.press('Escape')
    // A layer that closes is gone in the next frames.
    await page.evaluate(() => new Promise(resolve => setTimeout(resolve, 50)))
  }
}
