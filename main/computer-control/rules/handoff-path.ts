import platformPath, { type PlatformPath } from 'node:path'
import { fileExtension, VYN_AI_BLOCKED_EXTENSIONS } from '../../../shared/assistant/blocked-files.ts'
import { isHandoffFileName } from '../../../shared/computer-control/index.ts'

/** Files that run, or that make something else run, once somebody opens them. */
const BLOCKED_HANDOFF_EXTENSIONS: ReadonlySet<string> = new Set([
  ...VYN_AI_BLOCKED_EXTENSIONS,
  ...`.exe .bat .cmd .com .scr .js .jse .vbs .vbe .ps1 .psm1 .sh .msi .msp .dmg .pkg .app .jar .lnk .url .reg .hta .wsf
  .dll .so .dylib .py .rb .pl .cpl .appimage .pif .command .desktop`.split(/\s+/),
])

/** Why a file of this name may not lie in the hand-off folder; null when it may. */
export const handoffNameFault = (name: unknown): string | null => {
  if (!isHandoffFileName(name)) return 'That file name is not allowed.'
  return BLOCKED_HANDOFF_EXTENSIONS.has(fileExtension(name))
    ? 'That file type is not allowed in the hand-off folder.'
    : null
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
