/*
 * Makes the cards of the welcome screen out of two sources: the skills passed in and a fixed list
 * of general questions. The text of every skill is searched for the topics of each question, and a
 * question with a hit is dropped. What is left follows the skills, and the whole is cut to the
 * limit, so the last questions are the first to go when there are many skills.
 */
import {
  Boxes,
  ClipboardCheck,
  HandCoins,
  Landmark,
  type LucideIcon,
  SearchCheck,
  Wallet,
  WandSparkles,
} from 'lucide-react'
import type { VynAiSettings } from '../../shared/assistant/index.ts'

/** A ready question of the welcome screen. Choosing it sends the prompt. */
export interface SuggestionCard {
  /**
   * The `skill:` prefix keeps a skill whose slug equals the key of a fixed question apart from it.
   */
  key: string
  title: string
  blurb: string
  prompt: string
  icon: LucideIcon
}

/** A skill whose texts hold one of the `topics` makes the question superfluous. */
const advisoryPrompts: (SuggestionCard & { topics: string[] })[] = [
  {
    key: 'cash-runway',
    title: 'Cash position and runway',
    blurb: 'Where the money stands this month and how long it lasts.',
    prompt:
      'What is our cash position this month, and how long will our money last? Use our own records and show the figures behind your answer.',
    icon: Wallet,
    topics: ['cash', 'runway'],
  },
  {
    key: 'expense-audit',
    title: 'Audit last month’s expenses',
    blurb: 'Anomalies, duplicates and anything worth a second look.',
    prompt:
      'Audit last month’s expenses for anomalies: unusual amounts, duplicates, missing details and anything else that needs a second look.',
    icon: SearchCheck,
    topics: ['expense', 'audit', 'anomal'],
  },
  {
    key: 'receivables',
    title: 'Who owes us money',
    blurb: 'Outstanding balances and how overdue each one is.',
    prompt:
      'Who owes us money, how much is outstanding and how overdue is each balance? Rank them by what we should chase first.',
    icon: HandCoins,
    topics: ['owe', 'debtor', 'receivable', 'overdue'],
  },
  {
    key: 'stock-health',
    title: 'Stock health and reorders',
    blurb: 'Slow movers, low stock and what to reorder now.',
    prompt: 'Review the health of our stock: what is running low, what is not moving, and what should we reorder now?',
    icon: Boxes,
    topics: ['stock', 'inventory', 'reorder'],
  },
  {
    key: 'month-end',
    title: 'Month-end close checklist',
    blurb: 'What needs to be reconciled, posted and reviewed.',
    prompt: 'Prepare a checklist for our month-end close from our records, and flag whatever is still outstanding.',
    icon: ClipboardCheck,
    topics: ['month-end', 'month end', 'close', 'reconcil'],
  },
  {
    key: 'tax-compliance',
    title: 'Tax and compliance readiness',
    blurb: 'Filings, VAT and records that need attention.',
    prompt:
      'How ready are we for tax and compliance? Go by our records and list what needs attention before the next filing.',
    icon: Landmark,
    topics: ['tax', 'vat', 'compliance', 'filing'],
  },
]

/** The assistant's own skills first, then questions on what they don't cover. */
export const suggestionCards = (skills: VynAiSettings['skills'], limit = 6): SuggestionCard[] => {
  // Only the skills' side is lowered, so a topic written with a capital would never match.
  const covered = skills.map(({ name, blurb, slug }) => `${name} ${blurb} ${slug}`.toLowerCase())
  const own = skills.map(({ slug, name, blurb, prompt }) => ({
    key: `skill:${slug}`,
    title: name,
    blurb,
    prompt,
    icon: WandSparkles,
  }))
  // A topic counts wherever it occurs in the text, even inside a word: "reconcil" is met by
  // "reconciliation". One hit in one skill is enough to drop the question.
  const open = advisoryPrompts.filter(({ topics }) => !topics.some(topic => covered.some(text => text.includes(topic))))
  // `topics` serves the matching only and is taken off the card. With two skills that cover one
  // question there are 2 + 5 = 7 cards, and the default limit of 6 drops the last question.
  return [...own, ...open.map(({ topics: _, ...card }) => card)].slice(0, limit)
}
