import platformPath, { type PlatformPath } from 'node:path'
import { runsWhenOpened } from '../../../shared/assistant/blocked-files.ts'
import { isHandoffFileName } from '../../../shared/computer-control/index.ts'

export const HANDOFF_TYPE_REFUSED = 'That file type is not allowed in the hand-off folder.'

/** Why a file of this name may not lie in the hand-off folder; null when it may. */
export const handoffNameFault = (name: unknown): string | null => {
  if (!isHandoffFileName(name)) return 'That file name is not allowed.'
  return runsWhenOpened(name) ? HANDOFF_TYPE_REFUSED : null
}

/** The path of a file directly in the folder, whose own path must hold no links; null for any other place. */
export const confineHandoffPath = (root: string, name: string, path: PlatformPath = platformPath): string | null => {
  if (!isHandoffFileName(name)) return null
  const candidate = path.resolve(root, name)
  const inside = path.relative(root, candidate)
  return inside === name && path.basename(candidate) === name && path.dirname(candidate) === path.resolve(root)
    ? candidate
    : null
}
