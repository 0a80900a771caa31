// Which process something belongs to, so that nobody else's is taken for it and nothing of a living one is removed.
import { readFileSync, readlinkSync } from 'node:fs'

/** When it began; null for one that has ended. Its number alone is given to another one later. */
const beginOf = pid => {
  try {
    const text = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The program's name stands in brackets and may contain anything.
    const [state, ...others] = text.slice(text.lastIndexOf(')') + 2).split(' ')
    return state === 'Z' ? null : others[18]
  } catch (failure) {
    if (failure.code === 'ENOENT' || failure.code === 'ESRCH') return null
    throw failure
  }
}

const boot = () => readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()
/** A container counts its processes by itself, and may share its files with others. */
const namespace = () => readlinkSync('/proc/self/ns/pid')

export const thisProcess = () => ({
  pid: process.pid,
  begin: beginOf(process.pid),
  boot: boot(),
  namespace: namespace(),
})

/** Whether the process has surely ended. */
export const hasEnded = ({ pid, begin, boot: bootThen, namespace: itsNamespace }) =>
  bootThen !== boot() || (itsNamespace === namespace() && beginOf(pid) !== begin)

/** Whether it is that process and runs here. */
export const isRunning = owner => owner?.namespace === namespace() && !hasEnded(owner)
