/*
 * Turns a request in plain words into a rule for text messages and leaves it as a proposal.
 * Patterns find the recipient, the days overdue and the amount; `ruleOf` makes conditions of them,
 * and `inWords` reads the conditions back for the reply. If the owner speaks of changing the
 * automation and there is a proposal, that one is revised instead. `ask` ends the turn until there
 * is an answer and the skill then starts anew, so the question has to come before anything is
 * proposed.
 */
import { mobileOf } from '../automations/beginning.ts'
import type { Condition, Recipient, Rule } from '../automations/rule.ts'
import type { Skill, Task } from '../skill.ts'
import { count, listed, plain } from '../writing.ts'

const ME = 'Me'
const CUSTOMER = 'The customer'

const NUMBERS: Record<string, number> = { a: 1, an: 1, one: 1, two: 2, three: 3, four: 4 }
/**
 * A month counts as 30 days, whatever the calendar says.
 */
const DAYS: Record<string, number> = { day: 1, week: 7, month: 30 }
/**
 * The number and the unit are optional, but count only together and right before the word for
 * overdue.
 */
const OVERDUE = /\b(?:(\d+|an?|one|two|three|four)\s+(day|week|month)s?\s+)?(?:overdue|past due|late|unpaid)\b/i
/**
 * The keys are in lower case because the word is lowered before it is looked up.
 */
const CURRENCIES: Record<string, string> = { dollars: 'USD', euros: 'EUR', euro: 'EUR', dirhams: 'AED', pounds: 'GBP' }

/** "a week overdue" */
const daysIn = (text: string): number | null => {
  // "two weeks overdue" gives 2 × 7 = 14, and "overdue" alone falls back to 1 × 1 = 1 day. Without
  // a match `all` is undefined and the result is null, which means that the rule does not ask
  // about days.
  const [all, number = '1', unit = 'day'] = OVERDUE.exec(text) ?? []
  return all === undefined ? null : (NUMBERS[number.toLowerCase()] ?? Number(number)) * (DAYS[unit.toLowerCase()] ?? 1)
}

/** "5,000 euros or more" */
const amountIn = (text: string): { value: number; currency?: string } | null => {
  // Takes out the overdue phrase first; otherwise the 3 of "3 weeks overdue" would pass for an
  // amount.
  const plainText = text.replace(OVERDUE, '')
  const [, before, number = '', after = ''] = /\b([A-Z]{3}\s*)?(\d[\d,]*(?:\.\d+)?)\s*([A-Za-z]*)/.exec(plainText) ?? []
  if (number === '') return null
  // A code before the number wins, then three capitals after it, then a currency word. "5,000
  // euros" gives 5000 and EUR; "5,000 or more" gives no currency, and the caller decides.
  const code = before?.trim() ?? (/^[A-Z]{3}$/.test(after) ? after : CURRENCIES[after.toLowerCase()])
  return { value: Number(number.replaceAll(',', '')), currency: code }
}

const recipientOf = (task: Task): Recipient => {
  // A written number, a plus sign and 8 to 15 digits, goes before any word about who is meant.
  const number = /\+[1-9]\d{7,14}\b/.exec(task.text)?.[0]
  if (number) return { kind: 'literal', value: number }
  // "me" wins over "customer", so "remind me when a customer is late" goes to the owner.
  const named = /\b(me|us)\b/i.test(task.text) ? ME : /\b(customers?|them|buyers?)\b/i.test(task.text) ? CUSTOMER : null
  const who =
    named ?? task.ask({ prompt: 'Who should get the text message?', options: [{ label: ME }, { label: CUSTOMER }] })
  // For the customer a path is kept instead of a number, as each invoice has its own. Any other
  // answer means the owner's own mobile.
  return who === CUSTOMER
    ? { kind: 'field', path: 'doc.contact_mobile' }
    : { kind: 'literal', value: mobileOf(task.account) }
}

const ruleOf = (task: Task): Rule => {
  // Without the phone number, whose digits `amountIn` could take for an amount. `recipientOf`
  // still reads the full text because it needs that number.
  const text = task.text.replace(/\+\d+/, '')
  const recipient = recipientOf(task)
  const days = daysIn(text)
  const amount = amountIn(text)
  const currency = amount?.currency ?? task.companies[0]?.currency ?? ''
  const conditions: Condition[] = []
  if (days !== null) conditions.push({ path: 'event.days_overdue', operator: 'gte', value: days })
  // Amount and currency go in as a pair, so that 5,000 in one currency is not held against totals
  // in another.
  if (amount) {
    conditions.push({ path: 'doc.grand_total', operator: 'gte', value: amount.value })
    conditions.push({ path: 'doc.currency', operator: 'eq', value: currency })
  }
  const isCustomer = recipient.kind === 'field'
  // Leaves out invoices without a mobile number, for which there would be nobody to text.
  if (isCustomer) conditions.push({ path: 'doc.contact_mobile', operator: 'exists', value: true })
  const what = days === null ? (amount ? 'large invoices' : 'new invoices') : 'overdue invoices'
  // The braces stay in the message as placeholders for the values of an invoice.
  const money = '{{ doc.name }} for {{ doc.currency }} {{ doc.grand_total }}'
  const sender = task.companies[0]?.name ?? ''
  return {
    title: isCustomer ? `Text the customer about ${what}` : `Text ${task.account.fullName.split(' ')[0]} about ${what}`,
    request: task.text.slice(0, 2000),
    conditions,
    recipient,
    message: `${isCustomer ? `${sender}: invoice` : 'Invoice'} ${money} ${days === null ? 'was issued.' : 'is overdue.'}`,
    requiresAi: /\b(personal\w*|own words|decide|judge|each time anew)\b/i.test(text),
  }
}

/**
 * Works from the conditions and not from the request, so it also tells what a revision kept. A
 * total of 5000 with EUR reads "amounts to EUR 5,000 or more".
 */
const inWords = ({ conditions }: Rule): string => {
  const value = (path: string) => conditions.find(one => one.path === path)?.value
  const [days, total] = [value('event.days_overdue'), value('doc.grand_total')]
  const parts = [
    total === undefined ? '' : `amounts to ${value('doc.currency')} ${Number(total).toLocaleString('en-US')} or more`,
    days === undefined ? '' : `is ${count(Number(days), 'day')} past due`,
  ].filter(Boolean)
  return parts.length > 0 ? `when a new invoice ${listed(parts)}` : 'for each new invoice'
}

const REVISES = /\b(change|make|raise|lower|adjust|correct)\b.*\bautomation\b/i

export const automate: Skill = {
  slug: 'automate',
  name: 'Set up a reminder',
  blurb: 'A text message, by a rule that you approve.',
  prompt: 'Remind me when an invoice is a week overdue',
  needs: ['sell.view', 'invoice.view', 'direct_sell.view', 'sales'],
  records: 'Sales Invoice',
  fits: text =>
    /\bautomat(e|ion|ically)\b/i.test(text) ||
    /\b(text|sms|remind|notify|alert|tell)\b.*\b(when|whenever|if|as soon as|every time)\b.*\b(invoices?|orders?|sales?)\b(?!.*\b(has|have|is|are) paid\b)/is.test(
      text,
    ),
  async answer(task) {
    // Comes first, so that a Read Only chat is neither asked for a recipient nor given a proposal.
    if (task.mode === 'read-only')
      return { body: 'This chat is Read Only, so I have prepared nothing. Choose Auto, and ask me again.' }
    const before = REVISES.test(task.text) ? task.automations.proposed() : null
    const amount = amountIn(task.text)
    const days = daysIn(task.text)
    // Keyed by the path of a condition; undefined means that the owner said nothing about it.
    // "Change the automation to 2,000 euros" sets total and currency and keeps the days.
    const changed: Partial<Record<string, Condition['value']>> = {
      'doc.grand_total': amount?.value,
      'doc.currency': amount?.currency,
      'event.days_overdue': days ?? undefined,
    }
    // The conditions are copied, so the earlier proposal is not altered before `revise` puts the
    // new rule in its place.
    const rule: Rule = before
      ? { ...before, conditions: before.conditions.map(one => ({ ...one, value: changed[one.path] ?? one.value })) }
      : ruleOf(task)
    await task.step('records', 'Try the rule on past invoices', () => rule)
    await task.step('document', before ? 'Prepare a new revision' : 'Prepare the automation', () =>
      before ? task.automations.revise(rule) : task.automations.propose(rule),
    )
    const to = rule.recipient.kind === 'literal' ? `you at ${rule.recipient.value}` : 'the customer'
    return {
      body: [
        `I ${before ? 'changed' : 'prepared'} **${plain(rule.title)}**: a text message to ${to} ${inWords(rule)}.`,
        'Nothing runs yet. Open Automations to review it, approve exactly this revision and deploy it.',
      ].join('\n\n'),
    }
  },
}
