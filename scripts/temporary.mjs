// The temporary files of a run lie in one folder, which goes with it. What a killed run left, the next one removes.
import { lstatSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { hasEnded, thisProcess } from './owner.mjs'

const BEGINNING = 'orvanta-run-'
const OWNER = 'owner.json'

/** Where this process was told to keep them: in the system's folder, or in that of the run to which it belongs. */
export const temporary = tmpdir()
/** What makes a program use the system's folder, like one that the user started. */
export const usual = { TMPDIR: process.env.TMPDIR }
/** Whether this process is part of another run, which tidies up and has the last word. */
export const isPart = basename(temporary).startsWith(BEGINNING)

const remove = folder => {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  } catch {
    // Something still writes there; the next run removes it.
  }
}

const removeLeftOvers = parent => {
  for (const name of readdirSync(parent).filter(each => each.startsWith(BEGINNING))) {
    const folder = join(parent, name)
    try {
      if (lstatSync(folder).uid !== process.getuid()) continue
      if (hasEnded(JSON.parse(readFileSync(join(folder, OWNER), 'utf8')))) remove(folder)
    } catch {
      // Nothing tells whose it is, or it has just gone.
    }
  }
}

/** From here on the temporary files of this process and of those that it starts lie in a folder of their own. */
export const ownTemporaryFolder = () => {
  if (isPart) return
  removeLeftOvers(temporary)
  const folder = mkdtempSync(join(temporary, BEGINNING))
  process.once('exit', () => remove(folder))
  writeFileSync(join(folder, OWNER), JSON.stringify(thisProcess()))
  process.env.TMPDIR = folder
}
