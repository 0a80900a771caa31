// One business request of the screens, as it crosses the bridge.

import type { PostEndpoint } from './endpoint-policy.ts'

export type RendererApiRequest =
  | { method: 'GET'; path: string; params?: Record<string, unknown>; anew?: boolean }
  | { method: 'POST'; path: string; body: Record<string, unknown>; formKey?: string }

const draftsOfForms: readonly string[] = ['create_sales_invoice', 'create_expense_claim'] satisfies PostEndpoint[]

/** One opened form makes one draft: whoever asks for it gives the form's key. No service hears of that. */
export const needsFormKey = (endpoint: string): boolean => draftsOfForms.includes(endpoint)

/** The one answer to every malformed request. It doesn't say which rule was broken. */
export const UNSUPPORTED_REQUEST = 'This API request is not supported'
