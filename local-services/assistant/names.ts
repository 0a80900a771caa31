// Finds the record that a phrase names, and asks when it could be several.

import type { Contact } from '../business/records.ts'
import type { Task } from './skill.ts'

const OPTIONS = 8
const LIKELY = 6
/** Words of a name. */
const LONGEST = 12

export const wordsOf = (text: string): string[] =>
  text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu) ?? []

/** "pans" is a pan, "knives" are a knife. */
const stem = (word: string): string => word.replace(/(ves|fe)$/, 'f').replace(/([^s])s$/, '$1')

const sameWords = (name: readonly string[], wanted: readonly string[]): boolean =>
  name.length === wanted.length && wanted.every((each, at) => stem(name[at] ?? '') === stem(each))

/** Those whose names hold every word of the phrase; a name that is the phrase itself stands alone. */
export const matching = <T>(all: readonly T[], phrase: string, nameOf: (one: T) => string): T[] => {
  const wanted = wordsOf(phrase)
  if (wanted.length === 0) return []
  const exact = all.find(one => sameWords(wordsOf(nameOf(one)), wanted))
  if (exact) return [exact]
  return all.filter(one => {
    const words = wordsOf(nameOf(one))
    return wanted.every(each => words.some(word => word.startsWith(stem(each))))
  })
}

/** The longest beginning of the text that names something, and what follows it. */
const leading = <T>(all: readonly T[], text: string, nameOf: (one: T) => string): { found: T[]; rest: string } => {
  const parts = [...text.matchAll(/\S+/g)]
  for (let length = Math.min(parts.length, LONGEST); length > 0; length--) {
    const last = parts[length - 1]
    const end = (last?.index ?? 0) + (last?.[0].length ?? 0)
    const found = matching(all, text.slice(0, end), nameOf)
    if (found.length > 0) return { found, rest: text.slice(end) }
  }
  return { found: [], rest: text }
}

/** Those that share a word with the phrase, or all when none does. */
export const similar = <T>(all: readonly T[], phrase: string, nameOf: (one: T) => string): T[] => {
  const near = new Set(wordsOf(phrase).flatMap(word => matching(all, word, nameOf)))
  return near.size > 0 ? [...near] : [...all]
}

type Place = Pick<Task, 'book' | 'companies'>

export const customersOf = ({ book, companies }: Place): Contact[] =>
  book.contacts.filter(
    one =>
      one.kind === 'customer' &&
      !one.archived &&
      (one.companyId === null || companies.some(company => company.id === one.companyId)),
  )

/** Two companies may each have a customer of one name; then the company tells which is meant. */
const namesIn = ({ book }: Place, all: readonly Contact[]) => {
  const seen = new Set<string>()
  const shared = new Set(
    all.flatMap(({ displayName }) => (seen.size === seen.add(displayName).size ? displayName : [])),
  )
  return ({ displayName, companyId }: Contact): string =>
    shared.has(displayName) && companyId !== null ? `${displayName} (${book.company(companyId).name})` : displayName
}

/** The name that means this customer and nobody else. */
export const customerName = (place: Place, customer: Contact): string => namesIn(place, customersOf(place))(customer)

/** Who is named at the beginning of the text, and what follows. */
export const leadingCustomer = (task: Task, text: string): { found: Contact[]; rest: string } => {
  const all = customersOf(task)
  return leading(all, text, namesIn(task, all))
}

/** The customer whose whole name stands somewhere in the text. */
export const customerIn = (task: Task, companyId: number): Contact | undefined => {
  const text = task.text.toLowerCase()
  return customersOf(task).find(
    one => (one.companyId ?? companyId) === companyId && text.includes(one.displayName.toLowerCase()),
  )
}

/** Asks who is meant where nobody was named. The first of the likely ones are offered. */
export const askWho = (task: Task, prompt: string, likely: readonly number[]): string => {
  const all = customersOf(task)
  return task.ask({
    prompt,
    options: [...new Set(likely)]
      .flatMap(id => all.find(one => one.id === id) ?? [])
      .slice(0, LIKELY)
      .map(one => ({ label: namesIn(task, all)(one).slice(0, 120) })),
    custom: 'Another customer’s name',
  })
}

/** Whom something was sold to last. */
export const lastCustomers = ({ book }: Place): number[] => book.sales.slice(0, 60).map(sale => sale.customerId)

/** Asks until one customer is meant. */
export const chooseCustomer = (task: Task, candidates: readonly Contact[], phrase: string): Contact => {
  const all = customersOf(task)
  const nameOf = namesIn(task, all)
  let wanted = phrase.replace(/[\s:,.!?]+$/, '')
  let left = candidates.length > 0 ? candidates : matching(all, wanted, nameOf)
  for (;;) {
    const [only] = left
    if (only && left.length === 1) return only
    const prompt = only ? `Which “${wanted}” do you mean?` : `I found no customer “${wanted}”. Who is it for?`
    const offered = only ? left : similar(all, wanted, nameOf)
    wanted = task
      .ask({
        prompt: prompt.slice(0, 600),
        options: offered.slice(0, OPTIONS).map(one => ({
          label: nameOf(one).slice(0, 120),
          description: [one.address.city, one.email].filter(Boolean).join(' · ').slice(0, 240) || undefined,
        })),
        custom: 'Another customer’s name',
      })
      .trim()
    left = matching(all, wanted, nameOf)
  }
}
