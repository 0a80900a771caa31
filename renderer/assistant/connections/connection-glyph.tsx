/*
 * Draws the decorative icon beside an account or provider: the provider's own envelope where there
 * is one, else the icon of its category. Both are hidden from screen readers, so the text beside
 * them has to carry the meaning.
 */
import { Cable, Calendar, HardDrive, Mail, MessageCircle } from 'lucide-react'
import type { Category } from './connection-words.ts'
import styles from './connections.module.css'

const icons = { email: Mail, calendar: Calendar, storage: HardDrive, messaging: MessageCircle, other: Cable }

/** Envelopes that bear the provider's initial. */
const marks: Readonly<Record<string, string>> = {
  google: 'M2.5 15.5V5l7.5 6 7.5-6v10.5',
  microsoft: 'M2.5 4.5h15v11h-15zM10 7.2a2.8 2.8 0 1 1 0 5.6a2.8 2.8 0 1 1 0-5.6',
}

export const VynAiConnectionGlyph = ({ provider, category = 'email' }: { provider?: string; category?: Category }) => {
  // hasOwn keeps a provider id such as "constructor" from finding an inherited property and
  // passing it on as a path.
  const mark = provider !== undefined && Object.hasOwn(marks, provider) && marks[provider]
  const Icon = icons[category]
  return (
    <span className={styles.glyph} aria-hidden="true">
      {mark ? (
        <svg
          width="20"
          height="20"
          viewBox="0 0 20 20"
          fill="none"
          stroke="currentcolor"
          strokeWidth="1.75"
          aria-hidden="true"
        >
          <path d={mark} />
        </svg>
      ) : (
        <Icon />
      )}
    </span>
  )
}
