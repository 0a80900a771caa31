// What the composer holds while a claim is written, how it changes, and when it may be saved. All of it is gone once the
// page is left.

import {
  claimFields,
  type ExpenseClaimForm,
  type ExpenseClaimOptions,
  type ExpenseClaimPayload,
  expenseFields,
  maximumExpenseAmount,
} from '../../../shared/requests/expenses.ts'
import { fits } from '../../../shared/requests/shapes.ts'
import type { RendererSession } from '../../../shared/session.ts'
import {
  type EnteredAside,
  exchangeEntered,
  haveSameCurrency,
  isoDay,
  type WorkspaceFilters,
} from '../../shell/index.ts'

export type { ExpenseClaimForm, ExpenseClaimOptions }

export interface ExpenseLine {
  /** Tells the lines of a form apart; never sent. */
  key: string
  /** As "yyyy-MM-dd". */
  expenseDate: string
  expenseType: string
  description: string
  amount: number
}

/** What is chosen for the whole claim of what its company offers. */
export type ClaimChoice = 'employee' | 'project' | 'costCenter'

/** By field, or for a category by the key of its line; the last one first. */
type Choices = ReadonlyMap<string, readonly string[]>

/** Empty texts stand for what isn't chosen. */
export interface ExpenseDraft {
  /** Of a new claim: the day that it was dated by itself. */
  today?: string
  /** Of a new claim: its company is the one in view. Nobody has chosen it for the claim. */
  inView?: boolean
  company: string
  employee: string
  postingDate: string
  project: string
  costCenter: string
  remark: string
  lines: ExpenseLine[]
  /** Amounts that were entered in other currencies, by the keys of their lines. */
  amountsAside?: EnteredAside<ReadonlyMap<string, number>>
  /** Amounts were put aside and none has come in their place, and nobody has taken note of it. */
  amountsDropped?: boolean
  /** What was chosen, for whichever company. The last that the present one offers counts. */
  choices?: Choices
  /** The options that the draft was last fitted to. */
  fittedTo?: ExpenseClaimOptions
}

export const makeLine = (expenseDate: string, expenseType = ''): ExpenseLine => ({
  key: crypto.randomUUID(),
  expenseDate,
  expenseType,
  description: '',
  amount: 0,
})

/** The company that is looked at, else the first one. */
export const companyInView = (session: RendererSession | null, filters: WorkspaceFilters): string => {
  const companies = session?.companies ?? []
  return (companies.find(({ name }) => name === filters.company) ?? companies[0])?.name ?? ''
}

export const newClaim = (company: string): ExpenseDraft => {
  const today = isoDay(new Date())
  return {
    today,
    inView: true,
    company,
    employee: '',
    postingDate: today,
    project: '',
    costCenter: '',
    remark: '',
    lines: [makeLine(today)],
  }
}

export const claimOfForm = (form: ExpenseClaimForm): ExpenseDraft => ({
  company: form.company,
  employee: form.employee,
  postingDate: form.postingDate,
  project: form.project ?? '',
  costCenter: form.costCenter ?? '',
  remark: form.remark ?? '',
  lines: form.expenses.map(({ key = crypto.randomUUID(), ...line }) => ({ key, ...line })),
})

const usualEmployee = ({ defaultEmployee, employees }: ExpenseClaimOptions): string =>
  (employees.find(({ name }) => name === defaultEmployee) ?? employees[0])?.name ?? ''

/**
 * What stands there for this company stays as long as it offers it: its options are read again while somebody writes. For
 * another one, takes of what was chosen the last that it offers. Where it offers none of it, a new claim gets the usual
 * employee and category, which nobody has chosen; in a stored one they stay empty until somebody chooses: nobody else's
 * expenses may become theirs unnoticed. Its project and cost center, which may be missing, stay as they are, and in its own
 * company as they were stored: nobody would notice their loss.
 */
export const fitted = (
  draft: ExpenseDraft,
  options: ExpenseClaimOptions,
  stored: ExpenseClaimForm | undefined,
): ExpenseDraft => {
  const { company, employees, expenseTypes, projects, costCenters } = options
  const own = stored?.company === company ? stored : undefined
  const usualType = (!stored && expenseTypes[0]) || ''
  const choices = new Map(draft.choices)
  const latest = (of: string, now: string, offered: readonly (string | undefined)[]): string | undefined => {
    if (draft.fittedTo) return offered.includes(now) ? now : undefined
    // What was filled in and left is as good as chosen, unless it stands in the place of a choice.
    if (now !== '' && !choices.has(of)) choices.set(of, [now])
    return choices.get(of)?.find(one => offered.includes(one))
  }
  const kept = stored && draft.fittedTo ? draft : own
  const names = (all: readonly { name: string }[]) => all.map(({ name }) => name)
  return {
    ...draft,
    fittedTo: options,
    employee: latest('employee', draft.employee, names(employees)) ?? (stored ? '' : usualEmployee(options)),
    project: latest('project', draft.project, [...names(projects), kept?.project]) ?? '',
    costCenter: latest('costCenter', draft.costCenter, [...costCenters, kept?.costCenter]) ?? '',
    lines: draft.lines.map(line => {
      const expenseType = latest(line.key, line.expenseType, expenseTypes) ?? usualType
      return expenseType === line.expenseType ? line : { ...line, expenseType }
    }),
    choices,
  }
}

const withLatest = (choices: Choices | undefined, of: string, value: string): Choices => {
  const next = new Map(choices)
  if (value === '') next.delete(of)
  else next.set(of, [value, ...(next.get(of) ?? [])])
  return next
}

/** Who claims and what for has to fit the company's choices at once. */
export const withChoice = (
  draft: ExpenseDraft,
  field: ClaimChoice,
  value: string,
  stored: ExpenseClaimForm | undefined,
): ExpenseDraft => {
  const next = { ...draft, [field]: value, choices: withLatest(draft.choices, field, value) }
  return draft.fittedTo ? fitted(next, draft.fittedTo, stored) : next
}

const isAnyEntered = (amounts: readonly number[]): boolean => amounts.some(amount => amount !== 0)

/** Amounts are no good in another currency: they go, and those that were entered in this one before come back. */
const exchangeAmounts = (
  draft: ExpenseDraft,
  company: string,
  companies: RendererSession['companies'],
): ExpenseDraft => {
  if (haveSameCurrency(companies, draft.company, company)) return draft
  const entered: ReadonlyMap<string, number> = new Map(draft.lines.map(({ key, amount }) => [key, amount]))
  const before = { company: draft.company, entered }
  const { back, aside } = exchangeEntered(companies, draft.amountsAside ?? [], before, company)
  const lines = draft.lines.map(line => ({ ...line, amount: back?.get(line.key) ?? 0 }))
  return {
    ...draft,
    lines,
    amountsAside: aside,
    amountsDropped:
      !isAnyEntered(lines.map(({ amount }) => amount)) && aside.some(one => isAnyEntered([...one.entered.values()])),
  }
}

/** All that was chosen stays; it is fitted once the other company's options are there. Each has its own usual employee. */
export const withCompany = (
  draft: ExpenseDraft,
  company: string,
  companies: RendererSession['companies'],
): ExpenseDraft => ({
  ...exchangeAmounts(draft, company, companies),
  inView: false,
  company,
  employee: '',
  fittedTo: undefined,
})

export const withLine = (draft: ExpenseDraft, key: string, change: Partial<ExpenseLine>): ExpenseDraft => {
  const { choices, amountsDropped } = draft
  const { expenseType } = change
  const lines = draft.lines.map(line => (line.key === key ? { ...line, ...change } : line))
  return {
    ...draft,
    lines,
    choices: expenseType === undefined ? choices : withLatest(choices, key, expenseType),
    amountsDropped: amountsDropped && lines.some(({ amount }) => amount === 0),
  }
}

export const withoutLine = (draft: ExpenseDraft, key: string): ExpenseDraft =>
  draft.lines.length > 1 ? { ...draft, lines: draft.lines.filter(line => line.key !== key) } : draft

const nextLine = ({ postingDate, fittedTo }: ExpenseDraft) => makeLine(postingDate, fittedTo?.expenseTypes[0])

export const withNextLine = (draft: ExpenseDraft): ExpenseDraft =>
  draft.lines.length < claimFields.expenses.maximum ? { ...draft, lines: [...draft.lines, nextLine(draft)] } : draft

/** The company and the posting date stay. */
export const cleared = (draft: ExpenseDraft): ExpenseDraft => ({
  ...draft,
  employee: draft.fittedTo ? usualEmployee(draft.fittedTo) : '',
  project: '',
  costCenter: '',
  remark: '',
  lines: [nextLine(draft)],
  amountsAside: [],
  amountsDropped: false,
  choices: undefined,
})

/** A claim that nobody has begun to write is for the day on which somebody does. */
export const withToday = (draft: ExpenseDraft): ExpenseDraft => {
  const today = isoDay(new Date())
  const isBegun =
    draft.postingDate !== draft.today ||
    draft.remark !== '' ||
    draft.lines.some(one => one.amount !== 0 || one.description !== '' || one.expenseDate !== draft.today)
  if (isBegun || draft.today === today) return draft
  return { ...draft, today, postingDate: today, lines: draft.lines.map(line => ({ ...line, expenseDate: today })) }
}

export const totalOf = ({ lines }: ExpenseDraft): number =>
  lines.reduce((total, { amount }) => total + Math.max(0, amount), 0)

/** What has to be done before it can be saved; empty when nothing is missing. */
export const blockedReason = (draft: ExpenseDraft): string => {
  const { company, employee, postingDate, remark, lines } = draft
  if (company === '') return 'Choose a company to continue.'
  if (employee === '') return 'Choose the employee to continue.'
  if (postingDate === '') return 'Enter the posting date to continue.'
  if (lines.length < claimFields.expenses.minimum) return 'Add an expense to continue.'
  if (lines.length > claimFields.expenses.maximum) return 'An expense claim can contain at most 100 lines.'
  for (const [at, { expenseType, expenseDate, description, amount }] of lines.entries()) {
    const name = `expense ${at + 1}`
    if (expenseType === '') return `Choose a category for ${name} to continue.`
    if (expenseDate === '') return `Enter a date for ${name} to continue.`
    if (!fits(expenseFields.amount, amount)) return `Enter an amount for ${name} to continue.`
    if (!fits(expenseFields.description, description)) return `Shorten the description of ${name} to continue.`
  }
  if (!fits(claimFields.remark, remark)) return 'Shorten the expense notes to continue.'
  return totalOf(draft) <= maximumExpenseAmount ? '' : 'The total is too large to be saved.'
}

export const sentClaim = ({
  company,
  employee,
  postingDate,
  project,
  costCenter,
  remark,
  lines,
}: ExpenseDraft): ExpenseClaimPayload => ({
  company,
  employee,
  postingDate,
  ...(project !== '' && { project }),
  ...(costCenter !== '' && { costCenter }),
  remark,
  expenses: lines.map(({ expenseDate, expenseType, description, amount }) => ({
    expenseDate,
    expenseType,
    description,
    amount,
  })),
})
