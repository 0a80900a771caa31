// Who may import whom. Imports go one way, a feature is entered through its index.ts alone, and no files import each other
// in a circle, not even for a type: so each can be read after those it stands on.
import { readdir, readFile } from 'node:fs/promises'
import { dirname, join, posix, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseSync } from 'vite'
import { root } from './setup.mjs'

/** For each folder the paths (or their beginnings) that it may import besides its own. */
const allowed = {
  shared: [],
  platform: ['shared/'],
  bridge: ['shared/', 'platform/page.ts'],
  main: ['shared/', 'platform/index.ts'],
  renderer: ['shared/', 'bridge/'],
  'local-services': [],
}

/** The folders whose own folders are features. Each feature imports only those before it. */
const features = {
  main: [
    'core',
    // Who is signed in: the record that the others ask with.
    'identity',
    'gateway',
    // What the business and the assistant tell of by themselves.
    'realtime',
    'assistant',
    'sign-in',
    // The owner of the session, and the requests of the screens that stand on it.
    'session',
    'document-output',
    'communications',
    'memories',
    'files',
    'voice-worker',
    'voice',
    'updates',
    'approvals',
    // The assistant without a window: its questions, finished work, the tray and the end.
    'background',
    'computer-control-helper',
    'computer-control',
  ],
  renderer: [
    'kit',
    // What every page builds on.
    'shell',
    'session',
    // The list that every kind of record is shown in.
    'record-frame',
    // One invoice: how it is written, printed and sent.
    'invoices',
    'sales',
    'reports',
    'records',
    'files',
    'audio',
    'voice',
    'computer-control',
    'approvals',
    // What the assistant may do while no window is open.
    'background',
    'assistant',
    // What the assistant does by itself once the user has agreed.
    'automations',
    // Mail, of the whole business and of one record.
    'communications',
    // One record of any kind, with what each kind adds to it.
    'record-detail',
    'dashboard',
    // The frame, and what knows every page.
    'app',
  ],
}

/** They may import whatever they need. */
const free = ['bench', 'e2e']

/** Where a process begins, it chooses the platform; nobody else does. */
const entries = ['main/main.ts', 'main/computer-control-helper/helper-process.ts']
/** Start-up knows every feature, and no feature knows start-up. */
const startUp = ['main/main.ts', 'main/start.ts', 'renderer/main.tsx']

/** Tests, and what several of them share. */
const isTest = path =>
  /\.(test|e2e|fixture|suite)\.tsx?$|\/(scripted-[^/]+|local-pos|local-site|manual-clock)\.ts$/.test(path)
const featureOf = path => path.split('/').slice(0, 2).join('/')

/** A feature that the list doesn't name stands nowhere, and so neither above nor below another. */
const isBelow = (order, lower, upper) => {
  const [low, high] = [lower, upper].map(path => order.indexOf(path.split('/')[1]))
  return low !== -1 && low < high
}

/**
 * What is wrong with one import, or null. Both paths begin at the project's folder.
 * @param {{ from: string, to: string, typeOnly: boolean }} link
 */
const fault = ({ from, to, typeOnly }) => {
  const [folder] = from.split('/')
  const [target] = to.split('/')
  const rules = allowed[folder]
  if (!rules) return null
  if (isTest(to) && !isTest(from)) return `${to} is for tests alone`
  if (folder !== target) {
    if (isTest(from) && folder !== 'local-services') return null
    if (entries.includes(from) && target === 'platform') return null
    if (!rules.some(rule => to.startsWith(rule))) return `${folder}/ must not import ${to}`
    if (target === 'bridge' && !typeOnly) return 'renderer/ may import only types of the bridge'
    return null
  }
  if (!(folder in features) || featureOf(from) === featureOf(to)) return null
  if (startUp.includes(to) && !startUp.includes(from) && !isTest(from)) return `${to} starts up: nobody imports it`
  // What lies beside the features (styles, pictures) is no feature.
  if (!/\.tsx?$/.test(to) || to.split('/').length < 3) return null
  if (startUp.includes(from) || isTest(from)) return null
  if (to !== `${featureOf(to)}/index.ts`) return `${to} is inside a feature: import its index.ts`
  return isBelow(features[folder], to, from)
    ? null
    : `the order of features puts ${featureOf(to)} not below ${featureOf(from)}`
}

const importsOf = (path, text) => {
  const { module } = parseSync(path, text)
  const typeOnly = entries => entries.length > 0 && entries.every(entry => entry.isType)
  return [
    ...module.staticImports.map(found => ({ name: found.moduleRequest.value, typeOnly: typeOnly(found.entries) })),
    ...module.staticExports.flatMap(({ entries }) =>
      entries.flatMap(found =>
        found.moduleRequest ? { name: found.moduleRequest.value, typeOnly: found.isType } : [],
      ),
    ),
    ...module.dynamicImports.map(({ moduleRequest: { start, end } }) => ({
      name: text.slice(start + 1, end - 1),
      typeOnly: false,
    })),
  ]
}

/** Every fault of one file's text, as a line for the reader. */
export const faultsOf = (path, text) =>
  importsOf(path, text)
    .filter(({ name }) => name.startsWith('.'))
    .map(({ name, typeOnly }) => {
      const to = posix.join(dirname(path), name.replace(/\?.*$/, ''))
      return fault({ from: path, to, typeOnly })
    })
    .flatMap(found => (found ? `${path}: ${found}` : []))

/**
 * The circles in which files import each other, as lines for the reader.
 * @param {Map<string, string>} texts by their paths
 */
export const circlesOf = texts => {
  const circles = []
  const done = new Set()
  const follow = (path, way) => {
    const begun = way.indexOf(path)
    if (begun !== -1) circles.push(`These import each other in a circle: ${[...way.slice(begun), path].join(' → ')}`)
    if (begun !== -1 || done.has(path)) return
    for (const { name } of importsOf(path, texts.get(path) ?? ''))
      if (name.startsWith('.')) follow(posix.join(dirname(path), name), [...way, path])
    done.add(path)
  }
  for (const path of texts.keys()) follow(path, [])
  return circles
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const faults = []
  const texts = new Map()
  for (const folder of [...Object.keys(allowed), ...free]) {
    for (const found of await readdir(join(root, folder), { recursive: true, withFileTypes: true })) {
      if (!found.isFile() || !/\.tsx?$/.test(found.name)) continue
      const path = join(found.parentPath, found.name)
      const name = relative(root, path)
      const text = await readFile(path, 'utf8')
      faults.push(...faultsOf(name, text))
      texts.set(name, text)
    }
  }
  faults.push(...circlesOf(texts))
  for (const line of faults) console.error(line)
  if (faults.length > 0) process.exitCode = 1
}
