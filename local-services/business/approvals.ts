// What waits for somebody's decision in a workspace, and what each decision does to the records.

import type { Account } from '../contract.ts'
import { seesCompany } from './access.ts'
import type { Book } from './book.ts'
import { addDays } from './days.ts'
import { moneyNumber, moneyText, priceText } from './money.ts'
import { priceSale } from './pricing.ts'
import type { CompanyBook, Payment, Purchase, Sale, Staff } from './records.ts'

/**
 * The kind goes with the form of the id: a leave or an expense goes by the bare document name, the
 * other two put the doctype and a colon before it.
 */
export type ApprovalKind = 'workflow' | 'expense' | 'leave' | 'ai_action'

/**
 * apply carries the decision out at once and looks at neither reasonRequired nor blocked; those
 * tell the caller what to settle before it calls.
 */
export interface Choice {
  label: string
  /** The word that stands for it when it is spoken. */
  intent: 'approve' | 'reject' | null
  reasonRequired: boolean
  /** Why this person can't choose it. */
  blocked?: string
  /** The document's state afterwards. */
  state: string
  /**
   * As in ERPNext: 0 is a draft, 1 a submitted document, 2 a cancelled one.
   */
  docstatus: 0 | 1 | 2
  apply(reason: string, account: Account): void
}

/**
 * Built anew by each call of waiting(). The choices hold on to the live record or paper, so
 * applying one changes the book and leaves this object as it was.
 */
export interface Waiting {
  kind: ApprovalKind
  /** Without its kind. */
  id: string
  companyId: number
  doctype: string
  name: string
  requester: string
  /** Differs after every change of the document. */
  revision: string
  /** Further members of the summary. */
  facts: Record<string, unknown>
  /** A change that the assistant proposes. */
  proposal?: Proposal
  choices: Choice[]
}

/**
 * row_name and row_index are null for the document itself and filled for an item row, where the
 * first row has index 1.
 */
interface Change {
  section: 'document' | 'item'
  field: string
  label: string
  row_name: string | null
  row_index: number | null
  before: string | null
  after: string | null
}

/**
 * The action also settles what approval leads to: proposal() gives 'edit_draft' the state Draft
 * and any other action the state Submitted.
 */
interface Proposal {
  action: string
  reason: string | null
  creates_draft: boolean
  changes: Change[]
  dependencies: { request_id: string; receipt_digest: string }[]
}

/** A document that only waits and has no list of its own. */
interface Paper {
  kind: 'workflow' | 'leave'
  doctype: string
  name: string
  companyId: number
  staff: Staff
  facts: Record<string, unknown>
  /**
   * Empty until begin() puts a deed here. The journal entry and the leave applications keep the
   * empty one, so approving them just takes them off the list.
   */
  approve(account: Account): void
}

/**
 * Without a fourth argument the row shows a value that stays as it is. Rows for an item spread the
 * result and then override section, row_name and row_index.
 */
const field = (name: string, label: string, before: string | null, after = before): Change => ({
  section: 'document',
  field: name,
  label,
  row_name: null,
  row_index: null,
  before,
  after,
})

const APPROVE = { label: 'Approve', intent: 'approve', reasonRequired: false, state: 'Approved', docstatus: 1 } as const
const REJECT = { label: 'Reject', intent: 'reject', reasonRequired: true, state: 'Rejected', docstatus: 0 } as const
const APPROVERS = ['System Manager', 'Accounts Manager']

export class Approvals {
  /** Told of the company whose requests have changed. */
  tell: (companyId: number) => void = () => undefined
  /**
   * Filled while the object is built, and from then on it only shrinks.
   */
  private papers: Paper[] = []
  /**
   * make runs again at each waiting() call and gives null while the record no longer fits, which
   * hides the proposal without removing it. The record is what proposal() finds the entry by when
   * it is decided.
   */
  private proposals: { record: Sale | Payment; make(): Waiting | null }[] = []
  /** Claims that were turned down, as they were: a claim that is changed afterwards waits again. */
  private readonly declined = new Map<string, number>()

  /**
   * Requests are drawn from the book as it stands now, so it has to be filled before this runs.
   */
  constructor(private readonly book: Book) {
    for (const company of book.companies) this.begin(company)
  }

  waiting(account: Account): Waiting[] {
    if (!account.roles.some(role => APPROVERS.includes(role))) return []
    // flatMap drops the proposals whose make gave null.
    const proposed = this.proposals.flatMap(({ make }) => make() ?? [])
    return [...this.papers.map(paper => this.paper(paper)), ...this.claims(), ...proposed].filter(one =>
      seesCompany(account, one),
    )
  }

  // --- What has been asked for at first ---

  private begin(company: CompanyBook): void {
    const { book } = this
    const staff = book.staff.filter(one => one.companyId === company.id)
    // The first of the company's staff asks on behalf of the assistant, the next three sign the
    // papers. With fewer than four people the company starts with no papers and no proposals.
    const [manager, first, second, third] = staff
    const bill = book.purchases.find(one => one.companyId === company.id && one.paid < one.total)
    // The fourth purchase in the list serves as the pattern for a new order; a company with fewer
    // gets no order to approve.
    const order = book.purchases.filter(one => one.companyId === company.id)[3]
    const draft = book.sales.find(one => one.companyId === company.id && one.draft)
    const payment = book.payments.find(one => one.companyId === company.id && one.document.kind === 'sale')
    if (!manager || !first || !second || !third) return
    const { currency } = company
    // The key is drawn from its series here and not at approval, so the payment or order made
    // later can carry the name that was shown, such as ACC-PAY-2026- and five digits.
    const add = (kind: Paper['kind'], doctype: string, series: string, by: Staff, facts: Paper['facts']) => {
      const name = book.nextKey(series, book.today)
      const paper: Paper = { kind, doctype, name, companyId: company.id, staff: by, facts, approve: () => undefined }
      this.papers.push(paper)
      return paper
    }

    const rent = moneyNumber(company.id === 1 ? 1_850_000 : 940_000, currency)
    add('workflow', 'Journal Entry', 'ACC-JV', third, { currency, grand_total: rent })
    if (bill) {
      const paper = add('workflow', 'Payment Entry', 'ACC-PAY', third, {
        currency,
        grand_total: moneyNumber(bill.total - bill.paid, currency),
        is_paid: 0,
      })
      // payBill reads the bill when the paper is approved, so it pays what is owed then, while
      // grand_total keeps the amount of this moment.
      paper.approve = account => this.payBill(bill, paper.name, account)
    }
    if (order) {
      const paper = add('workflow', 'Purchase Order', 'PUR-ORD', second, {
        currency,
        grand_total: moneyNumber(order.total, currency),
      })
      paper.approve = account => this.placeOrder(order, paper.name, account)
    }
    // Both end days count. With today at 2026-03-12 the first leave runs from 21 to 25 March, 5
    // days, and the second from 2 to 5 April, 4 days.
    for (const [at, by] of [first, second].entries()) {
      const from = addDays(book.today, 9 + at * 12)
      const facts = { leave_type: ['Annual Leave', 'Sick Leave'][at], from_date: from, to_date: addDays(from, 4 - at) }
      add('leave', 'Leave Application', 'HR-LAP', by, { ...facts, total_leave_days: 5 - at })
    }
    if (draft) this.proposals.push({ record: draft, make: () => this.laterPayment(draft, manager) })
    if (payment) this.proposals.push({ record: payment, make: () => this.unlinkedPayment(payment, manager) })
  }

  // --- What waits ---

  private paper(paper: Paper): Waiting {
    const { kind, doctype, name, companyId, staff, facts } = paper
    // The paper is out of the list before anyone is told, so a listener that asks again no longer
    // finds it.
    const end = () => {
      this.papers = this.papers.filter(one => one !== paper)
      this.tell(companyId)
    }
    return {
      kind,
      id: kind === 'leave' ? name : `${doctype}:${name}`,
      companyId,
      doctype,
      name,
      requester: staff.email,
      revision: '1',
      facts: kind === 'leave' ? { employee_name: staff.name, ...facts } : facts,
      choices: [
        {
          ...APPROVE,
          // The records change first: if that throws, the paper still waits.
          apply(_reason, account) {
            paper.approve(account)
            end()
          },
        },
        { ...REJECT, apply: end },
        ...(doctype === 'Journal Entry'
          ? [
              {
                label: 'Send back',
                intent: null,
                reasonRequired: true,
                blocked: "Only the requester's manager can send this back.",
                state: 'Draft',
                docstatus: 0 as const,
                // This choice is blocked for everybody, so it has nothing to do and the paper
                // stays.
                apply: () => undefined,
              },
            ]
          : []),
      ],
    }
  }

  private claims(): Waiting[] {
    const { book } = this
    // A draft claim waits unless it was turned down at exactly the revision it has now.
    const open = book.expenses.filter(one => one.draft && this.declined.get(one.key) !== one.revision)
    return open.map(expense => {
      const { currency } = book.company(expense.companyId)
      const staff = book.staff.find(one => one.id === expense.staffId)
      const total = moneyNumber(expense.total, currency)
      return {
        kind: 'expense',
        id: expense.key,
        companyId: expense.companyId,
        doctype: 'Expense Claim',
        name: expense.key,
        requester: staff?.email ?? '',
        revision: expense.modified,
        facts: {
          employee_name: staff?.name ?? '',
          currency,
          total_claimed_amount: total,
          total_sanctioned_amount: total,
          is_paid: 0,
        },
        choices: [
          {
            ...APPROVE,
            apply: () => {
              expense.draft = false
              book.touch(expense)
              this.tell(expense.companyId)
            },
          },
          {
            ...REJECT,
            apply: reason => {
              expense.remarks = [expense.remarks, `Rejected: ${reason}`].filter(Boolean).join('\n')
              // touch() adds one to the revision, so the number it will have is stored beforehand.
              // A claim rejected at revision 3 is stored with 4 and stays hidden at 4; a later
              // edit makes it 5, and it waits again.
              this.declined.set(expense.key, expense.revision + 1)
              book.touch(expense)
              this.tell(expense.companyId)
            },
          },
        ],
      }
    })
  }

  /** The assistant wants to give a customer more time and a better price. */
  private laterPayment(sale: Sale, manager: Staff): Waiting | null {
    const { book } = this
    const [line] = sale.lines
    // A sale that was finalised, deleted or left without lines has nothing to propose.
    if (!sale.draft || !book.sales.includes(sale) || !line) return null
    const { currency } = book.company(sale.companyId)
    const dueDate = addDays(sale.date, 14)
    const remarks = 'Pays after the delivery is complete.'
    // Five percent off, rounded to a whole unit: 1995 becomes 1895.25 and then 1895.
    const rate = Math.round(line.rate * 0.95)
    return this.proposal(sale, 'Sales Invoice', manager, {
      facts: { currency, grand_total: moneyText(sale.total, currency) },
      change: {
        action: 'edit_draft',
        reason: 'The customer asked for later payment and a discount on the first item.',
        creates_draft: false,
        changes: [
          field('due_date', 'Due date', sale.dueDate, dueDate),
          field('remarks', 'Remarks', sale.remarks || null, remarks),
          {
            ...field('rate', 'Rate', priceText(line.rate, currency), priceText(rate, currency)),
            section: 'item',
            row_name: line.key,
            row_index: 1,
          },
        ],
        dependencies: [],
      },
      // Writes the values worked out when this request was built, the same ones its changes show.
      // The sale is priced after its line has the new rate, and touched last, so that listeners
      // hear of the finished sale.
      apply: () => {
        Object.assign(sale, { dueDate, remarks })
        line.rate = rate
        priceSale(book, sale)
        book.touch(sale)
      },
    })
  }

  /** The assistant has found a payment on the wrong invoice. */
  private unlinkedPayment(payment: Payment, manager: Staff): Waiting | null {
    const { book } = this
    const sale = book.sales.find(one => one.id === payment.document.id)
    // Once unlinked, the payment points to id 0. Documents count from 20,001 in the book, so no
    // sale is found and the proposal doesn't come back.
    if (payment.document.kind !== 'sale' || !sale) return null
    const { currency, abbr } = book.company(payment.companyId)
    const amount = moneyText(payment.amount, currency)
    const none = moneyText(0, currency)
    return this.proposal(payment, 'Payment Entry', manager, {
      facts: { currency, grand_total: amount },
      change: {
        action: 'unreconcile_payment',
        reason: 'The customer paid another invoice with this transfer.',
        creates_draft: false,
        changes: [
          field('party_type', 'Party type', 'Customer'),
          field('party', 'Party', book.contact(sale.customerId)?.key ?? ''),
          field('receivable_payable_account', 'Account', `Debtors - ${abbr}`),
          field('currency', 'Currency', currency),
          field('invoice', 'Invoice', sale.key),
          field('payment_row', 'Payment row', null),
          field('allocated_amount', 'Allocated amount', amount, none),
          field('available_amount', 'Available amount', none, amount),
          {
            ...field('allocated_amount', 'Allocated amount', amount, none),
            section: 'item',
            row_name: `ref-${payment.id}`,
            row_index: 1,
          },
        ],
        dependencies: [],
      },
      apply: () => {
        // The invoice owes the amount again: with 100 paid and a payment of 40, its paid falls to
        // 60. Both records have changed, so both are touched.
        sale.paid -= payment.amount
        payment.document = { kind: 'sale', id: 0, key: '' }
        book.touch(sale)
        book.touch(payment)
      },
    })
  }

  /**
   * Wraps a change to a live record as a request. Unlike a paper, it can be rejected without a
   * reason, and rejecting leaves the record unchanged.
   */
  private proposal(
    record: Sale | Payment,
    doctype: string,
    requester: Staff,
    { facts, change, apply }: { facts: Record<string, unknown>; change: Proposal; apply(): void },
  ): Waiting {
    const end = () => {
      this.proposals = this.proposals.filter(one => one.record !== record)
      this.tell(record.companyId)
    }
    return {
      kind: 'ai_action',
      id: `${doctype}:${record.key}`,
      companyId: record.companyId,
      doctype,
      name: record.key,
      requester: requester.email,
      revision: record.modified,
      facts,
      proposal: change,
      choices: [
        {
          label: 'Approve',
          intent: 'approve',
          reasonRequired: false,
          state: change.action === 'edit_draft' ? 'Draft' : 'Submitted',
          docstatus: change.action === 'edit_draft' ? 0 : 1,
          // Within this method apply() means the function passed to proposal(), not the method
          // itself, because a shorthand method doesn't bind its own name.
          apply() {
            end()
            apply()
          },
        },
        { label: 'Reject', intent: 'reject', reasonRequired: false, state: 'Unchanged', docstatus: 0, apply: end },
      ],
    }
  }

  // --- What a decision does ---

  private payBill(bill: Purchase, key: string, account: Account): void {
    const { book } = this
    const amount = bill.total - bill.paid
    // The bill may have been settled since the paper was written; then no payment is recorded.
    if (amount <= 0) return
    const time = book.clock().toTimeString().slice(0, 8)
    // Raised by exactly the amount of the payment below, so that what a bill has paid stays the
    // sum of its payments.
    bill.paid += amount
    const payment: Payment = {
      id: book.next('payment'),
      key,
      revision: 1,
      modified: book.stamp(),
      companyId: bill.companyId,
      locationId: bill.locationId,
      direction: 'out',
      date: book.today,
      time,
      amount,
      method: 'Bank transfer',
      account: 'bank',
      party: { kind: 'supplier', id: bill.supplierId },
      document: { kind: 'purchase', id: bill.id, key: bill.key },
      reference: `Approved by ${account.fullName}`,
    }
    // Dated today at the current time, so it goes to the front of a list that stands newest first.
    book.payments.unshift(payment)
    book.tell(payment, 'created')
    book.touch(bill)
  }

  /** The supplier's bill comes with the order; the goods follow later. */
  private placeOrder(like: Purchase, reference: string, account: Account): void {
    const { book } = this
    const id = book.next('document')
    // The spread comes first, so whatever isn't named after it, such as supplier, location and
    // total, is taken from the pattern. keep() then files the copy by its date and tells of it as
    // created.
    book.keep(book.purchases, {
      ...like,
      id,
      key: book.nextKey('PINV', book.today),
      revision: 1,
      modified: book.stamp(),
      date: book.today,
      time: book.clock().toTimeString().slice(0, 8),
      dueDate: addDays(book.today, 30),
      reference,
      paid: 0,
      createdBy: account.id,
      lines: like.lines.map(line => {
        // Each line is copied under an id of its own, so a later edit of the new bill leaves the
        // lines of the old one alone.
        const lineId = book.next('line')
        return { ...line, id: lineId, key: `row${lineId}` }
      }),
    })
  }
}
