// What signing in and the business data call at the two back ends, and what they rely on there. The functions that send
// take nothing else, so a new call begins here; `local-services/` answers them all. Live connections and the assistant
// have connections of their own.

// ---- Vyn POS: REST below `vynApiUrl` -------------------------------------------------------------------------------
//
// Each answer is {ok: true, data} or {ok: false, error: {code, message, details}}. 401 ends the session, 403 refuses the
// data, 422 names what is wrong in `details`, 429 may carry Retry-After. After signing in each call carries the access
// token, X-Mobile-Session-ID and X-Device-ID; a write of business data also an Idempotency-Key.

/** Signing in, the session and the account. */
export type VynAccountRoute =
  /** A token set; with 202 the challenge of a second factor. */
  | '/auth/login'
  | '/auth/two-factor'
  | '/auth/two-factor/resend'
  /** A token set for the code that the browser came back with. */
  | '/auth/desktop/exchange'
  | '/auth/desktop/trusted-sign-in'
  | `/auth/desktop/trusted-sign-in/${string}/${'status' | 'finalize' | 'cancel'}`
  /** The assistant's token set for a workspace's assertion. */
  | '/auth/enterprise/exchange'
  /** A new token set. The old one is dead at once and is never sent again. */
  | '/auth/refresh'
  | '/auth/logout'
  /** User, business, locations, permissions and capabilities. */
  | '/bootstrap'
  | '/auth/reauthenticate/password'
  | '/account/deletion-request'

/** Records by their ids, which the service writes as decimal texts. */
export type VynRecords =
  | '/invoices'
  /** Sales drafts. */
  | '/sales'
  | '/purchases'
  | '/payments'
  | '/expenses'
  | '/customers'
  | '/suppliers'
  | '/products'
  | '/projects'

/** Read page by page: {items, currency, page: {next_cursor, has_more}}. */
export type VynList = Exclude<VynRecords, '/sales'> | '/inventory/movements' | '/documents'

export type VynBusinessRoute =
  | VynRecords
  | VynList
  | `${VynRecords}/${number}`
  | '/dashboard'
  | '/search'
  | `/${'customers' | 'suppliers' | 'products'}/${number}/performance`
  /** Archives or restores, fenced by the record's revision or version. */
  | `/${'suppliers' | 'products'}/${number}/archive`
  /** What sales drafts and products are composed of. */
  | '/sales/options'
  | '/sales/customers'
  | '/sales/variations'
  | '/inventory/options'
  | '/shifts'
  | '/documents/folders'
  | `/documents/${string}`
  /** The signed address of a final invoice's PDF, which is fetched without the access token. */
  | `/invoices/${number}/pdf`

// ---- Vyn Enterprise: methods of the workspace's server module ------------------------------------------------------
//
// Answers lie under `message` or `data`. 401 ends the device session; 403 or a PermissionError refuses the data;
// `exception`, `exc_type` and `_server_messages` carry the site's own sentence. All but the login and the registration
// carry the device's token. Business data comes through the endpoints listed in shared/endpoint-policy.ts, files from
// "/files/" and "/private/files/".

/** The device session, below `orvanta.desktop_api.` */
export type DeviceMethod =
  | 'register_device'
  | 'bootstrap'
  /** A new token. The old one is dead at once. */
  | 'refresh_device_session'
  | 'revoke_device'
  /** An assertion for `/auth/enterprise/exchange` at the POS service. */
  | 'create_vyn_ai_exchange'

/** Invoices as PDF, below the same prefix. */
export type PdfMethod = 'document_pdf_options' | 'render_document_pdf' | 'resolve_document_pdf'
