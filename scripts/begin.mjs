// `node scripts/begin.mjs start` runs scripts/start.mjs, unless Node.js is too old for it. Such a one couldn't even read
// the other scripts, so this file is written for any.
import { readFileSync } from 'node:fs'

const { engines } = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'))
/** Of "^20.19 || ^22.13 || >=24" each version, and whether later ones will do. */
const accepted = engines.node.split(' || ').map(range => {
  const [major, minor = 0] = range.replace(/^\D+/, '').split('.').map(Number)
  return { major, minor, andLater: range[0] === '>' }
})
const [major, minor] = process.versions.node.split('.').map(Number)
const isAccepted = accepted.some(
  least => (major === least.major && minor >= least.minor) || (least.andLater && major > least.major),
)

if (isAccepted) {
  // The script finds its arguments as if it had been run by itself.
  const [name] = process.argv.splice(2, 1)
  import(`./${name}.mjs`)
} else {
  const names = accepted.map(least => (least.minor ? `${least.major}.${least.minor}` : least.major))
  const last = names.pop()
  console.error(`Orvanta needs Node.js ${names.join(', ')} or ${last} (or newer); this is ${process.versions.node}.`)
  process.exitCode = 1
}
