// Every business endpoint: what it asks for, with the limits of each field, and what it gives. The forms, the requests
// of the screens and the checks of the main process all rest on it, so a new field is written once: in its area's file.

import type { GetEndpoint, PostEndpoint } from '../endpoint-policy.ts'
import type { Endpoint } from './common.ts'
import { contactRequests } from './contacts.ts'
import { dashboardRequests } from './dashboard.ts'
import { expenseRequests } from './expenses.ts'
import { invoiceRequests } from './invoices.ts'
import { productRequests } from './products.ts'
import { projectRequests } from './projects.ts'
import { recordRequests } from './records.ts'
import { reportRequests } from './reports.ts'
import type { Of } from './shapes.ts'

export const businessRequests = {
  ...contactRequests,
  ...dashboardRequests,
  ...expenseRequests,
  ...invoiceRequests,
  ...productRequests,
  ...projectRequests,
  ...recordRequests,
  ...reportRequests,
} satisfies Record<GetEndpoint | PostEndpoint, Endpoint>

type Requests = typeof businessRequests

/** What an endpoint takes, as its parameters or its body. */
export type Asks<E extends keyof Requests> = Of<Requests[E]['asks']>
/** What it answers, whichever back end it is. */
export type Gives<E extends keyof Requests> = Of<Requests[E]['gives']>
