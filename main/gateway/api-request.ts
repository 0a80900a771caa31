/** For files, and for new records: whoever stops waiting for one too early makes it a second time. */
export const LONG_TIMEOUT = 180_000

/** What is asked of a business, whichever back end keeps it. */
export interface ApiRequest {
  method: 'GET' | 'POST'
  path: string
  params?: Record<string, unknown>
  body?: unknown
  /** Something has changed since the same was asked before: nothing that was read until then will do. */
  anew?: boolean
  /** Of the form that makes this one draft, and no second one. No service hears of it. */
  formKey?: string
  /** 30 seconds when absent. */
  timeout?: number
}
