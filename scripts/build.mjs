// Builds into dist/ what has changed since the last build. `node scripts/build.mjs [part ...]` builds only those parts.
import { createHash } from 'node:crypto'
import { existsSync, renameSync, rmSync } from 'node:fs'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { runScript, stopAtOnce } from './run.mjs'
import { root, setUp } from './setup.mjs'

/** Node.js starts such a program sooner. The folder says so, since the ones around it hold the other kind. */
const asCommonJs = {
  name: 'as-commonjs',
  generateBundle() {
    this.emitFile({ type: 'asset', fileName: 'package.json', source: '{ "type": "commonjs" }\n' })
  },
}

/** A program for Node.js with its libraries inside: one file to load instead of hundreds. */
const program = (entries, format = 'es') => ({
  ssr: { noExternal: true },
  plugins: format === 'cjs' ? [asCommonJs] : [],
  build: {
    ssr: true,
    target: 'node20',
    sourcemap: true,
    rolldownOptions: {
      input: entries,
      // Only tests load Puppeteer, and they have it. The speech engine is no JavaScript.
      external: ['puppeteer-core', 'sherpa-onnx-node'],
      output: {
        format,
        entryFileNames: '[name].js',
        // Names stay readable in stack traces; what Node.js has to read before it can start halves.
        minify: { compress: false, mangle: false, codegen: { removeWhitespace: true } },
      },
    },
  },
})

/** A script that is put into a page and leaves one global behind. */
const pageScript = (entry, name, fileName) => ({
  define: { 'process.env.NODE_ENV': '"production"' },
  build: {
    target: 'chrome130',
    minify: false,
    lib: { entry, formats: ['iife'], name, fileName: () => fileName },
  },
})

const parts = {
  main: {
    from: ['main', 'platform', 'shared'],
    configs: [
      program({ main: 'main/main.ts' }, 'cjs'),
      program({ 'speech-process': 'main/voice-worker/speech-process.ts' }, 'cjs'),
      program({ 'computer-control-helper': 'main/computer-control-helper/helper-process.ts' }, 'cjs'),
      program({ 'model-unpacker': 'main/voice/models/unpack-thread.ts' }, 'cjs'),
    ],
  },
  renderer: { from: ['renderer', 'bridge', 'shared', 'vite.config.ts'], configs: [{ configFile: 'vite.config.ts' }] },
  bridge: {
    from: ['bridge', 'platform', 'shared'],
    configs: [
      pageScript('bridge/index.ts', 'orvantaBridge', 'bridge.js'),
      pageScript('platform/linux/page/index.ts', 'orvantaShell', 'shell.js'),
    ],
  },
  'local-services': {
    from: ['local-services'],
    configs: [program({ index: 'local-services/index.ts' })],
  },
  bench: {
    onRequest: true,
    from: ['bench', 'e2e', 'main', 'platform', 'shared', 'local-services'],
    configs: [program({ index: 'bench/index.ts' })],
  },
}

const isTest = name => /\.(test|e2e)\.tsx?$/.test(name)

/** Goes by content, since a fresh checkout gives every file a new time. */
const fingerprint = async from => {
  const hash = createHash('sha256')
  const add = async path => {
    hash.update(`${path}\0`).update(await readFile(join(root, path)))
  }
  for (const path of [...from, 'package-lock.json', 'scripts/build.mjs']) {
    if (/\.\w+$/.test(path)) {
      await add(path)
      continue
    }
    const entries = await readdir(join(root, path), { recursive: true, withFileTypes: true })
    const files = entries.filter(entry => entry.isFile() && !isTest(entry.name))
    for (const file of files.map(entry => join(entry.parentPath, entry.name).slice(root.length + 1)).sort())
      await add(file)
  }
  return hash.digest('hex')
}

const buildPart = async (build, name, { from, configs }) => {
  const target = join(root, 'dist', name)
  const stamp = join(root, '.cache/build', name)
  const print = await fingerprint(from)
  const last = await readFile(stamp, 'utf8').catch(() => '')
  if (last === print && existsSync(target)) return false
  // Built beside and then moved, so that an application that starts meanwhile never finds half of it.
  const beside = join(root, 'dist', `.${name}-${process.pid}`)
  const former = `${beside}-former`
  const tidy = () => {
    for (const folder of [beside, former]) rmSync(folder, { recursive: true, force: true })
  }
  process.once('exit', tidy)
  try {
    for (const config of configs)
      await build({
        configFile: false,
        root: config.configFile ? undefined : root,
        logLevel: 'warn',
        ...config,
        build: { ...config.build, outDir: beside, emptyOutDir: false },
      })
    if (existsSync(target)) renameSync(target, former)
    renameSync(beside, target)
  } finally {
    tidy()
    process.off('exit', tidy)
  }
  await mkdir(join(root, '.cache/build'), { recursive: true })
  await writeFile(stamp, print)
  return true
}

/** Answers the names of the parts that had to be built. */
const buildAll = async names => {
  process.chdir(root)
  process.env.NODE_ENV = 'production'
  const { build } = await import('vite')
  const results = await Promise.allSettled(
    names.map(async name => {
      if (!parts[name]) throw new Error(`There is no part "${name}". Parts: ${Object.keys(parts).join(', ')}`)
      return (await buildPart(build, name, parts[name])) ? name : null
    }),
  )
  const failures = results.flatMap((result, at) =>
    result.status === 'rejected' ? [`${names[at]}: ${result.reason?.message ?? result.reason}`] : [],
  )
  if (failures.length > 0) throw new Error(`The build failed.\n${failures.join('\n')}`)
  return results.flatMap(result => result.value ?? [])
}

const begun = performance.now()
await runScript(async () => {
  setUp()
  stopAtOnce()
  const wanted = process.argv.slice(2)
  const built = await buildAll(wanted.length > 0 ? wanted : Object.keys(parts).filter(name => !parts[name].onRequest))
  const seconds = ((performance.now() - begun) / 1000).toFixed(1)
  console.log(built.length > 0 ? `Built ${built.join(', ')} in ${seconds} s.` : 'The build is up to date.')
  return 0
})
