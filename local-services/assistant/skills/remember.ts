/*
 * Stores what the user tells about themselves or the business, and reads it back. Three patterns
 * separate a question about the memories, an explicit request to remember and a plain statement.
 * The skill handles these, while fromMemory searches the same memories for an answer to a
 * question.
 */
import type { Recollection } from '../memories.ts'
import { wordsOf } from '../names.ts'
import type { Reply, Skill } from '../skill.ts'
import { plain } from '../writing.ts'

/**
 * The group holds only the thing to keep: “Please remember that we close at noon” gives “we close
 * at noon”. A bare “remember” doesn't match.
 */
const ASKED = /^\s*(?:please\s+)?(?:remember|keep in mind|don['’]t forget)\b[\s:,]*(?:that\b)?\s*(\S.*)/is
/** "I prefer short answers", "Our invoices are payable in 30 days": worth keeping without being asked. */
const TOLD =
  /^\s*((?:i|we)\s+(?:always|usually|never|prefer)\b[^?]+|(?:my|our)\s+[^?]{2,80}?\s(?:is|are|gets?|pays?)\s[^?]+)$/i
const RECALLED = /\bwhat do you (?:know|remember)\b|\b(?:list|show) (?:me )?(?:your |all |the )*memories\b/i

export const remember: Skill = {
  slug: 'remember',
  name: 'Remember something',
  blurb: 'What you like, and how the business works.',
  prompt: 'What do you remember about us?',
  needs: [],
  records: '',
  fits: text => RECALLED.test(text) || ASKED.test(text) || TOLD.test(text),
  async answer({ text, memory }): Promise<Reply> {
    // Comes before the other two, so a text that also matches one of them lists the memories and
    // stores nothing.
    if (RECALLED.test(text)) {
      const known = memory.recall(() => true)
      if (known.length === 0) return { body: 'I remember nothing yet. Say “Remember that …”, and I will keep it.' }
      return { body: `This is what I remember:\n\n${known.map(one => `- ${plain(one)}`).join('\n')}`, whole: true }
    }
    const asked = ASKED.exec(text)?.[1]
    // With no explicit request, only a plain statement is left, and that is kept only if the
    // memory is set to automatic.
    if (asked === undefined && !memory.automatic)
      return { body: 'Thank you. I don’t keep this by myself; say “Remember that …” if I should.' }
    const kept = memory.keep(asked ?? text, asked === undefined ? 5 : 8)
    if (kept === null) return { body: 'That is too much to remember at once. Say it in a sentence or two.' }
    return { body: `I will remember this: ${plain(kept)}` }
  },
}

/** Words that say nothing of what is meant. */
const EMPTY = /^(what|when|where|which|whose|does|have|this|that|there|with|from|about|your|tell|know|please)$/

/** What the owner has told, when nothing else answers the question. */
export const fromMemory = (question: string, memory: Recollection): Reply | null => {
  if (!/\?|^\s*(who|what|when|where|which|how)\b/i.test(question)) return null
  // Words of up to three letters and the fillers in EMPTY would match almost any memory. If no
  // word remains, no memory matches and the result is null.
  const wanted = wordsOf(question).filter(word => word.length > 3 && !EMPTY.test(word))
  const known = memory.recall(text => wordsOf(text).some(word => wanted.includes(word)))
  return known.length > 0 ? { body: `You told me: ${known.slice(0, 3).map(plain).join(' ')}` } : null
}
