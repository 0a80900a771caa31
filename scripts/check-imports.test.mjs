/*
 * Gives the import rules small made-up sources and checks the verdicts. Each row of the table
 * hands faultsOf one importing path and one line of text, and says whether that import is allowed.
 * The last test hands circlesOf a map from path to text, since a circle shows only across several
 * files.
 */
import { expect, it } from 'vitest'
import { circlesOf, faultsOf } from './check-imports.mjs'

// Many rows differ from a neighbour in one point: session may take a type from gateway, but
// gateway none from session.
it.each([
  ['shared/a.ts', "import { b } from './b.ts'", true],
  ['shared/a.ts', "import { b } from '../main/core/index.ts'", false],
  ['main/files/a.ts', "import { b } from '../core/index.ts'", true],
  ['main/files/a.ts', "export { b } from '../session/broker.ts'", false],
  ['main/files/a.ts', "const b = await import('../../platform/linux/index.ts')", false],
  ['main/files/a.test.ts', "import { b } from '../../platform/memory/index.ts'", true],
  ['main/files/scripted-a.ts', "import { b } from '../core/manual-clock.ts'", true],
  ['main/files/a.ts', "import { b } from './scripted-a.ts'", false],
  ['renderer/sales/a.tsx', "import { b } from './b.fixture.ts'", false],
  ['platform/a.ts', "import { b } from './b.suite.ts'", false],
  ['main/main.ts', "import { b } from '../platform/linux/index.ts'", true],
  ['main/core/requests.ts', "import { b } from '../session/index.ts'", false],
  ['main/gateway/a.ts', "import type { B } from '../session/index.ts'", false],
  ['main/session/a.ts', "import type { B } from '../gateway/index.ts'", true],
  ['main/unlisted/a.ts', "import { b } from '../core/index.ts'", false],
  ['main/start.ts', "import { b } from './session/index.ts'", true],
  ['main/core/a.ts', "import { b } from '../start.ts'", false],
  ['renderer/sales/a.tsx', "import type { B } from '../../bridge/index.ts'", true],
  ['renderer/sales/a.tsx', "import { type B, c } from '../../bridge/index.ts'", false],
  ['renderer/sales/a.tsx', "import { b } from '../kit/button.tsx'", false],
  ['renderer/sales/a.tsx', "import '../styles/base.css'", true],
  ['renderer/sales/a.tsx', "import { b } from '../shell/index.ts'", true],
  ['renderer/shell/a.tsx', "const b = import('../sales/index.ts')", false],
  ['renderer/sales/a.tsx', "import { b } from '../unplaced/index.ts'", false],
  ['local-services/a.ts', "import { b } from '../shared/session.ts'", false],
])('%s: %s', (path, text, fine) => {
  // Exactly one: a forbidden import that is reported twice fails as well.
  expect(faultsOf(path, text)).toHaveLength(fine ? 0 : 1)
})

it('finds files that import each other, if only for a type', () => {
  const circle = new Map([
    ['a/index.ts', "import { b } from './b.ts'"],
    ['a/b.ts', "import { c } from '../c.ts'"],
    ['c.ts', "import type { B } from './a/b.ts'"],
  ])
  // a/index.ts leads into the circle but nothing leads back to it, so it isn't named.
  expect(circlesOf(circle)).toEqual(['These import each other in a circle: a/b.ts → c.ts → a/b.ts'])
  // `set` changes the same map and returns it. Without the import in c.ts a plain chain is left.
  expect(circlesOf(circle.set('c.ts', ''))).toEqual([])
})
