// Writes NOTICE: whose work a package of the application contains, and under which licences. Run it after a change of
// the dependencies.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { root } from './setup.mjs'

const intro = `Orvanta

A package of the application contains the works named below, each under its own licence. Whoever gives a package away
must include the licences' texts, which lie in the folders of the packages.

The speech engine (sherpa-onnx) is offered under Apache-2.0, but its binary holds espeak-ng, which is licensed under
GPL-3.0-or-later. A package with this binary can only be given away under terms that GPL-3.0-or-later allows, together
with the source that it asks for. Beside the binary lies ONNX Runtime, which is licensed under MIT.

Voices are no part of a package. They are downloaded, and each comes under the licence that its server names.
`

const readJson = path => JSON.parse(readFileSync(join(root, path), 'utf8'))

/** As the package says it: the lock file has it too, but not in its older forms. */
const licenceOf = (path, { license, optional }) => {
  if (license) return license
  if (optional) return 'not named'
  return (
    readJson(`${path}/package.json`)
      .licenses?.map(({ type }) => type)
      .join(' OR ') || 'not named'
  )
}

/** The text of the file, from what is installed. */
export const notice = () => {
  const { packages } = readJson('package-lock.json')
  const byLicence = new Map()
  for (const [path, entry] of Object.entries(packages)) {
    const name = path.split('node_modules/').at(-1)
    // Types leave nothing behind.
    if (path === '' || entry.dev || entry.devOptional || name.startsWith('@types/')) continue
    const licence = licenceOf(path, entry)
    byLicence.set(licence, (byLicence.get(licence) ?? new Set()).add(name))
  }
  const sections = [...byLicence].sort(([a], [b]) => (a < b ? -1 : 1))
  const lists = sections.map(
    ([licence, names]) =>
      `${licence}\n${[...names]
        .sort()
        .map(name => `  ${name}\n`)
        .join('')}`,
  )
  return [intro, ...lists].join('\n')
}

if (process.argv[1] === fileURLToPath(import.meta.url)) writeFileSync(join(root, 'NOTICE'), notice())
