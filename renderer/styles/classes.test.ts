import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'

const sources = readdirSync('renderer', { recursive: true, encoding: 'utf8' }).filter(name => name.endsWith('.tsx'))

/** A class that its file doesn't have is no fault to the compiler, and nothing to see but a wrong look. */
it('names only classes that there are', () => {
  const missing = sources.flatMap(name => {
    const path = join('renderer', name)
    const source = readFileSync(path, 'utf8')
    return [...source.matchAll(/^import (\w+) from '(.+\.module\.css)'$/gm)].flatMap(([, styles, file = '']) => {
      const css = readFileSync(join(dirname(path), file), 'utf8')
      const classes = new Set(Array.from(css.matchAll(/\.([a-zA-Z][\w-]*)/g), ([, found]) => found))
      return Array.from(source.matchAll(new RegExp(`(?<![/\\w-])${styles}\\.(\\w+)`, 'g')), ([, used]) => used)
        .filter(used => !classes.has(used))
        .map(used => `${name}: ${used}`)
    })
  })
  expect(missing).toEqual([])
})
