/*
 * Serves expense claims to the site: what a new claim can choose from, one claim as form data, and
 * the calls that create, change and delete it. Reading calls look up the claim and reshape its
 * stored fields, turning amounts into plain numbers. Writing calls turn the payload into an
 * ExpenseInput, with names replaced by ids, and hand it to the shared write functions. Each path
 * checks the right to expenses on the dashboard before it touches a claim.
 */
import type { Book } from '../../business/book.ts'
import { expenseTypes } from '../../business/catalogue.ts'
import { moneyNumber, moneyOf } from '../../business/money.ts'
import type { Expense } from '../../business/records.ts'
import { deleteExpense, type ExpenseInput, saveExpense } from '../../business/writes/index.ts'
import { siteInvalid, siteNotFound } from '../../contract.ts'
import { type Call, companyNamed, method, need } from './common.ts'
import { expenseSheet } from './record-sheets.ts'
import { expenseNamed, projectNamed } from './visible-records.ts'

/**
 * Serves both as the list offered in options and as the check in readClaim, so the two cannot
 * drift apart.
 */
const TYPES = expenseTypes.map(([name]) => name)

/**
 * Cost centers are not stored but built from the company's abbreviation: with AB the first is
 * "Main - AB". options offers these names and readClaim checks against them, so both must go
 * through this function.
 */
const costCenters = (abbr: string): string[] => ['Main', 'Shops', 'Store room'].map(name => `${name} - ${abbr}`)

const options = (call: Call) => {
  const { book, account, args } = call
  need(account, 'dashboard', 'expenses')
  const company = companyNamed(call, args.needed('company'))
  const employees = book.staff.filter(one => one.companyId === company.id)
  return {
    company: company.name,
    canCreate: true,
    currency: company.currency,
    defaultEmployee: employees.find(one => one.email === account.email)?.key,
    employees: employees.map(one => ({
      name: one.key,
      employee_name: one.name,
      department: one.department,
      company: company.name,
    })),
    expenseTypes: TYPES,
    projects: book.projects
      .filter(one => one.companyId === company.id && one.status === 'Open')
      .map(one => ({ name: one.key, project_name: one.name })),
    costCenters: costCenters(company.abbr),
  }
}

/**
 * Checks the right before the lookup, so a caller without it learns nothing about which claims
 * exist. form, update and delete all start here.
 */
const claim = (call: Call): Expense => {
  need(call.account, 'dashboard', 'expenses')
  return expenseNamed(call, call.args.needed('name'))
}

const form = (call: Call) => {
  const { book } = call
  const expense = claim(call)
  const company = book.company(expense.companyId)
  // An employee that is not found becomes an empty string, while a project that is not found stays
  // undefined. Amounts are converted with the currency of the claim's own company.
  return {
    name: expense.key,
    company: company.name,
    employee: book.staff.find(one => one.id === expense.staffId)?.key ?? '',
    postingDate: expense.date,
    project: book.projects.find(one => one.id === expense.projectId)?.key,
    costCenter: expense.costCenter || undefined,
    remark: expense.remarks,
    expenses: expense.lines.map(line => ({
      key: line.key,
      expenseDate: line.date,
      expenseType: line.type,
      description: line.description,
      amount: moneyNumber(line.amount, company.currency),
    })),
    actions: { canEdit: expense.draft, canDelete: expense.draft },
  }
}

const readClaim = (call: Call): ExpenseInput => {
  const { book, args } = call
  const payload = args.inner('payload')
  // Saving here leaves a claim unsubmitted, so a request to submit is refused before the rest is
  // read.
  if (args.flag('submit')) throw siteInvalid('Claims are submitted in the workspace')
  const company = companyNamed(call, payload.needed('company'))
  // The employee must belong to the company in the payload; a key from another company counts as
  // not found.
  const employee = book.staff.find(one => one.key === payload.needed('employee') && one.companyId === company.id)
  if (!employee) throw siteNotFound(`Employee ${payload.text('employee')} not found`)
  const project = payload.text('project')
  // An empty cost center falls back to the Main one, which then passes the same check as a name
  // that was sent.
  const costCenter = payload.text('costCenter') || `Main - ${company.abbr}`
  if (!costCenters(company.abbr).includes(costCenter)) throw siteNotFound(`Cost Center ${costCenter} not found`)
  const input = {
    companyId: company.id,
    staffId: employee.id,
    date: payload.day('postingDate'),
    projectId: project === '' ? null : projectNamed(call, project).id,
    costCenter,
    remarks: payload.text('remark', 2000),
    lines: payload.list('expenses', line => {
      const type = line.needed('expenseType')
      if (!TYPES.includes(type)) throw siteNotFound(`Expense Claim Type ${type} not found`)
      return {
        date: line.day('expenseDate'),
        type,
        description: line.text('description', 1000),
        amount: moneyOf(line.number('amount'), company.currency),
      }
    }),
  }
  args.end()
  return input
}

export const expenseMethods = (book: Book) => ({
  expense_claim_options: method(book, 'GET', options),
  expense_claim_form: method(book, 'GET', form),
  create_expense_claim: method(book, 'POST', call => {
    // Create does not go through claim, so it has to check the right itself.
    need(call.account, 'dashboard', 'expenses')
    return expenseSheet(call, saveExpense(book, call.account, readClaim(call)))
  }),
  update_expense_claim: method(book, 'POST', call => {
    const stored = claim(call)
    // The stored claim as last argument is what sets an update apart from a create.
    return expenseSheet(call, saveExpense(book, call.account, readClaim(call), stored))
  }),
  delete_expense_claim: method(book, 'POST', call => {
    const stored = claim(call)
    deleteExpense(book, stored)
    return { name: stored.key, deleted: true }
  }),
})
