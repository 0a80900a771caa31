import type { Release } from '../../platform/index.ts'

/** The notes as the banner shows them: plain text with its line breaks, the versions one below the other. */
export const releaseNotesText = (notes: Release['releaseNotes']): string | undefined => {
  const text =
    typeof notes === 'object' ? notes.map(({ version, note }) => `${version}\n${note.trim()}`).join('\n\n') : notes
  return text?.trim() || undefined
}
