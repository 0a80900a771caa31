// The dashboard, the search over everything, projects and shifts.

import type { Hono } from 'hono'
import { found, seesCompany } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import {
  expenseLinesOf,
  type Figures,
  figuresOf,
  granularityOf,
  previousScope,
  type Split,
  sumBy,
} from '../../business/figures.ts'
import { moneyText } from '../../business/money.ts'
import type { Project } from '../../business/records.ts'
import { type Account, may, type PosEnv, PosError, posForbidden, posInvalid, posPage } from '../../contract.ts'
import { answer, companyOf, have, idOf, type PosContext, placesOf, windowOf } from './common.ts'
import { readableContacts } from './contacts.ts'
import { readableProducts } from './products.ts'
import { readableExpenses, readablePayments, readablePurchases, readableSales } from './transactions.ts'

/**
 * Any one of the four permissions opens the list, which is then narrowed to the companies the
 * account sees. Lacking all four throws instead of giving an empty list; the search depends on
 * that difference.
 */
const readableProjects = (book: Book, account: Account): Project[] => {
  if (!may(account, 'project.view', 'project.create_project', 'project.edit_project', 'project.delete_project'))
    throw posForbidden()
  return book.projects.filter(project => seesCompany(account, project))
}

const dashboard = (book: Book, context: PosContext) => {
  const account = context.get('account')
  if (!may(account, 'analytics.view', 'dashboard.data')) throw posForbidden()
  const company = companyOf(book, context)
  const window = windowOf(context)
  if (!window) throw posInvalid({ from: ['The from field is required.'] })
  const asked = context.req.query('shift_id')
  // Ids are compared as texts, so "07" doesn't find shift 7. Without shift_id the shift stays
  // undefined and the scope carries none, whereas an unknown id is refused below.
  const shift = company.shifts.find(one => String(one.id) === asked)
  if (asked !== undefined && !shift) throw posInvalid({ shift_id: ['This shift was not found.'] })

  const scope = { companyIds: [company.id], locationIds: placesOf(context), ...window, shift }
  const now = figuresOf(book, scope)
  // The earlier period feeds just the previous_value of the cards. All series, payments and cash
  // flow come from the current figures.
  const before = figuresOf(book, previousScope(scope))
  const money = (minor: number) => moneyText(minor, company.currency)
  // One point for each day of a short window and for each month of a long one.
  const daily = ['hour', 'day'].includes(granularityOf(window.from, window.to))
  // Gives the date under which a record is summed. In a long window 2024-03-15 falls on
  // 2024-03-01, but if the window starts on 2024-03-10 it falls on that day, so no point lies
  // before the window. Comparing texts works because year, month and day stand in that order with
  // fixed widths.
  const pointOf = ({ date }: { date: string }) => {
    const first = `${date.slice(0, 7)}-01`
    return daily ? date : first < window.from ? window.from : first
  }
  // Sums stay in minor units until the end and become text once for each point, so no rounding of
  // formatted amounts adds up.
  const series = <T extends { date: string }>(list: readonly T[], value: (one: T) => number) =>
    [...sumBy(list, pointOf, value)].reverse().map(([date, minor]) => ({ date, value: money(minor) }))
  // The same value function runs over both periods, which keeps value and previous_value
  // comparable. The points are passed in ready-made and cover the current period.
  const card = (key: string, label: string, value: (figures: Figures) => number, points: unknown) => ({
    key,
    label,
    value: money(value(now)),
    previous_value: money(value(before)),
    series: points,
  })
  const payments = (split: Split) => ({
    total: money(split.total),
    paid: money(split.paid),
    outstanding: money(split.outstanding),
  })

  // These four flags decide which parts of the answer exist. A part that the account may not see
  // is left out altogether, not sent as zero, so a client has to expect missing cards and keys.
  const sells = may(account, 'invoice.view', 'sell.view', 'direct_sell.view')
  const buys = may(account, 'purchase.view')
  const spends = may(account, 'expense.view', 'all_expense.access')
  const cash = may(account, 'wallet.view')
  const lines = expenseLinesOf(now.expenses)
  return {
    generated_at: book.clock().toISOString(),
    currency: company.currency,
    cards: [
      ...(sells
        ? [
            card(
              'net_sales',
              'Net sales',
              one => one.revenue,
              series(now.sales, one => one.total),
            ),
            card(
              'gross_profit',
              'Gross profit',
              one => one.grossProfit,
              series(now.sales, one => one.total - one.cost),
            ),
          ]
        : []),
      ...(spends
        ? [
            card(
              'expenses',
              'Expenses',
              one => one.expenseSplit.total,
              series(now.expenses, one => one.total),
            ),
          ]
        : []),
      ...(buys
        ? [
            card(
              'net_purchases',
              'Net purchases',
              one => one.purchaseSplit.total,
              series(now.purchases, one => one.total),
            ),
          ]
        : []),
    ],
    desktop_summary: {
      schema_version: 1,
      payments: {
        ...(sells ? { sales: payments(now.salesSplit) } : {}),
        ...(buys ? { purchases: payments(now.purchaseSplit) } : {}),
        ...(spends ? { expenses: payments(now.expenseSplit) } : {}),
      },
      ...(cash
        ? {
            cashflow: {
              money_in: money(now.moneyIn),
              money_out: money(now.moneyOut),
              net: money(now.moneyIn - now.moneyOut),
              series: [...new Set(now.payments.map(pointOf))].reverse().map(date => {
                // Runs once for each distinct date that has a payment, so dates without one get no
                // point. Payments of 500 in, 200 out and 100 in on one date give 600 in and 200
                // out.
                const there = now.payments.filter(one => pointOf(one) === date)
                const flow = (direction: string) =>
                  there.reduce((sum, one) => sum + (one.direction === direction ? one.amount : 0), 0)
                return { date, money_in: money(flow('in')), money_out: money(flow('out')) }
              }),
            },
          }
        : {}),
      ...(spends
        ? {
            expense_distribution: {
              source: 'categories',
              total: money(now.expenseSplit.total),
              items: [
                ...sumBy(
                  lines,
                  line => line.type,
                  line => line.amount,
                ),
              ].map(([name, minor]) => ({
                id: name.toLowerCase().replaceAll(' ', '-'),
                name,
                amount: money(minor),
              })),
            },
          }
        : {}),
    },
  }
}

/** The readers above refuse a whole list; a search only leaves it out. */
const permitted = <T>(read: () => T[]): T[] => {
  // The reader is passed as a function so that its refusal is thrown inside this try. Only status
  // 403 becomes an empty list; any other failure goes on to the caller and isn't mistaken for
  // "nothing found".
  try {
    return read()
  } catch (failure) {
    if (failure instanceof PosError && failure.status === 403) return []
    throw failure
  }
}

/**
 * Collects up to six hits for each type of record, drops the types without hits and then shares
 * the limit out among the rest. Each type is read under its own permission, so an account gets
 * results from the parts it may see.
 */
const searchAll = (book: Book, context: PosContext) => {
  const account = context.get('account')
  const { q = '', limit = '20' } = context.req.query()
  // Blanks around the text don't count towards the two characters, though the text goes on to the
  // search as it was sent.
  if (q.trim().length < 2) throw posInvalid({ q: ['Type at least two characters.'] })
  // The limit arrives as text. The pattern turns away signs, decimals and three digits, such as
  // 100, before it is made a number further down.
  if (!/^\d{1,2}$/.test(limit) || limit === '0') throw posInvalid({ limit: ['The limit must be between 1 and 99.'] })
  // Title and reference are searched; the subtitle is just shown. A contact's email is a subtitle
  // here, so typing it doesn't find the contact by that field. The cut to six comes after the
  // filter, so it counts hits and not records read.
  const hits = (type: string, list: [id: number, title: string, subtitle: string, reference: string][]) => ({
    type,
    items: list
      .filter(([, title, , reference]) => found(q, title, reference))
      .slice(0, 6)
      .map(([id, title, subtitle, reference]) => ({ type, id: String(id), title, subtitle, reference })),
  })
  const contacts = (kind: 'customer' | 'supplier') =>
    hits(
      kind,
      permitted(() => readableContacts(book, account, kind)).map(one => [one.id, one.displayName, one.email, one.key]),
    )
  // Called once for drafts and once for final invoices, so one list of sales feeds two groups and
  // no sale appears in both.
  const sales = (draft: boolean) =>
    permitted(() => readableSales(book, account))
      .filter(one => one.draft === draft)
      .map((one): [number, string, string, string] => [one.id, book.contactName(one.customerId), one.key, one.key])
  // The order matters: the limit is used up from the top, so groups further down are the first to
  // lose items.
  const groups = [
    contacts('customer'),
    contacts('supplier'),
    hits(
      'product',
      permitted(() => readableProducts(book, account)).map(one => [one.id, one.name, one.category, one.key]),
    ),
    hits('sale', sales(true)),
    hits('invoice', sales(false)),
    hits(
      'purchase',
      permitted(() => readablePurchases(book, account)).map(one => [
        one.id,
        book.contactName(one.supplierId),
        one.key,
        one.key,
      ]),
    ),
    hits(
      'expense',
      permitted(() => readableExpenses(book, account)).map(one => [
        one.id,
        one.lines[0]?.type ?? '',
        book.staffName(one.staffId),
        one.key,
      ]),
    ),
    hits(
      'payment',
      permitted(() => readablePayments(book, account)).map(one => [
        one.id,
        one.key,
        one.document.key,
        one.reference || one.key,
      ]),
    ),
    hits(
      'project',
      permitted(() => readableProjects(book, account)).map(one => [one.id, one.name, one.status, one.key]),
    ),
  ].filter(group => group.items.length > 0)
  // Counts down across the groups, which works because map visits them in order. With a limit of 8
  // and groups of 6, 5 and 3 hits, they keep 6, 2 and 0.
  let left = Number(limit)
  return {
    groups: groups.map(group => {
      const items = group.items.slice(0, left)
      left -= items.length
      return { ...group, items }
    }),
  }
}

export const overviewRoutes = (app: Hono<PosEnv>, book: Book): void => {
  app.get(
    '/dashboard',
    answer(context => {
      const data = dashboard(book, context)
      const asked = context.req.query('desktop_summary_version') === '1'
      // The figures are worked out in both cases. Setting the key to undefined makes it vanish
      // once the answer is turned into JSON, so clients that don't ask for version 1 get the cards
      // without the summary.
      return asked ? data : { ...data, desktop_summary: undefined }
    }),
  )
  app.get(
    '/search',
    answer(context => searchAll(book, context)),
  )

  const projectView = (context: PosContext, project: Project) => {
    const { currency } = context.get('business')
    // Tasks are gathered from the whole book by project id, so the progress is the same for
    // everyone who can open the project.
    const tasks = book.tasks.filter(task => task.projectId === project.id)
    const done = tasks.filter(task => task.status === 'Completed').length
    // Draft expenses don't count. The sum bypasses readableExpenses, so it doesn't shrink for an
    // account that can't see some of the expenses.
    const spent = book.expenses
      .filter(one => !one.draft && one.projectId === project.id)
      .reduce((sum, one) => sum + one.total, 0)
    // Progress is a whole percentage: 1 of 3 tasks completed gives 33. A project without tasks
    // gets 0, since dividing by zero would give NaN.
    return {
      id: String(project.id),
      name: project.name,
      reference: project.key,
      client_name: book.contactName(project.customerId),
      owner_name: book.staffName(project.ownerId),
      status: project.status,
      start_date: project.start,
      due_date: project.end,
      progress_percent: tasks.length === 0 ? 0 : Math.round((done / tasks.length) * 100),
      budget: moneyText(project.budget, currency),
      spent: moneyText(spent, currency),
      description: project.description,
      revision: project.revision,
    }
  }
  app.get(
    '/projects',
    answer(context => {
      const { q = '' } = context.req.query()
      const rows = readableProjects(book, context.get('account')).filter(one =>
        found(q, one.name, one.key, book.contactName(one.customerId)),
      )
      // The page is cut before projectView runs, so tasks and expenses are gone through just for
      // the projects shown.
      const page = posPage(rows, context.req.query(), context.get('business').currency)
      return { ...page, items: page.items.map(one => projectView(context, one)) }
    }),
  )
  // The search runs over the readable projects, so one in a company the account can't see is
  // treated like an id that doesn't exist.
  app.get(
    '/projects/:id{[0-9]+}',
    answer(context => ({
      record: projectView(
        context,
        have(
          readableProjects(book, context.get('account')).find(one => one.id === idOf(context)),
          'project',
        ),
      ),
      currency: context.get('business').currency,
    })),
  )

  app.get(
    '/shifts',
    answer(context => ({
      shifts: companyOf(book, context).shifts.map(shift => {
        // Expects two digits for the hour and one separator: "22:30" gives 22 * 60 + 30 = 1350.
        const minutes = (clock: string) => Number(clock.slice(0, 2)) * 60 + Number(clock.slice(3))
        // Negative when the shift ends on the next day. From 22:00 to 06:00 it is 360 - 1320 =
        // -960; adding the 1440 minutes of a day gives 480. Equal start and end give 0 and don't
        // cross midnight.
        const length = minutes(shift.end) - minutes(shift.start)
        return {
          id: shift.id,
          name: shift.name,
          start_time: `${shift.start}:00`,
          end_time: `${shift.end}:00`,
          crosses_midnight: length < 0,
          duration_minutes: length < 0 ? length + 1440 : length,
          is_default: shift.isDefault,
          is_active: shift.isActive,
        }
      }),
    })),
  )
}
