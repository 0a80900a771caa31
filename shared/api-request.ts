// One business request of the screens, as it crosses the bridge.

export type RendererApiRequest =
  | { method: 'GET'; path: string; params?: Record<string, unknown>; anew?: boolean }
  | { method: 'POST'; path: string; body: Record<string, unknown>; formKey?: string }

/** The one answer to every malformed request. It doesn't say which rule was broken. */
export const UNSUPPORTED_REQUEST = 'This API request is not supported'
