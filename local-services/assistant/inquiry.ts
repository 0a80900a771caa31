// What a question about figures is asked of: the companies and locations that it names, or all that the owner may see.

import type { Scope } from '../business/figures.ts'
import type { CompanyBook } from '../business/records.ts'
import { type Period, periodIn, thisMonth } from './period.ts'
import type { Reply, Task } from './skill.ts'
import { amount } from './writing.ts'

export interface Inquiry {
  company: CompanyBook
  period: Period
  scope: Scope
  money(minor: number): string
}

/**
 * Looks for each full name in the text, whatever the case. When none occurs it gives back all of
 * them, so a question without names covers everything it could be about.
 */
const namedIn = <T extends { name: string }>(text: string, all: readonly T[]): T[] => {
  const named = all.filter(({ name }) => text.toLowerCase().includes(name.toLowerCase()))
  return named.length > 0 ? named : [...all]
}

const inquiries = (task: Task, otherwise: Period = thisMonth(task.book.today)): Inquiry[] => {
  // A period in the guidance wins over one in the text, and `otherwise` serves only when neither
  // names any.
  const period = periodIn(task.guidance, task.book.today) ?? periodIn(task.text, task.book.today) ?? otherwise
  return namedIn(task.text, task.companies).map(company => {
    // Permission is applied before the names are looked for, so the wording of a question can only
    // narrow what the account may see, never widen it.
    const permitted = company.locations.filter(({ id }) => task.account.locationIds.includes(id))
    const locationIds = namedIn(task.text, permitted).map(({ id }) => id)
    const scope = { companyIds: [company.id], locationIds, from: period.from, to: period.to }
    return { company, period, scope, money: minor => amount(minor, company.currency) }
  })
}

/** One answer for each company; only several need their names above. */
export const eachCompany = async (
  task: Task,
  answer: (inquiry: Inquiry) => Promise<string>,
  otherwise?: Period,
): Promise<Reply> => {
  const parts: string[] = []
  const asked = inquiries(task, otherwise)
  // The companies are asked one after the other, so the parts stand in the order of `asked`. A
  // single company gets no heading.
  for (const inquiry of asked) {
    const part = await answer(inquiry)
    parts.push(asked.length > 1 ? `### ${inquiry.company.name}\n\n${part}` : part)
  }
  return { body: parts.join('\n\n') }
}
