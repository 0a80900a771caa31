// What the screens and the main process say to each other about approvals of an ERPNext workspace.

const paymentAllocationActions = ['unreconcile_payment', 'reconcile_payment'] as const

/** What the assistant may propose to do with a document, as the screens and the voice name it. */
export const nativeDocumentActionLabels = {
  cancel: 'Cancel document',
  submit: 'Submit document',
  edit_draft: 'Change draft',
  amend: 'Create amendment draft',
  unreconcile_payment: 'Unlink invoice allocation',
  reconcile_payment: 'Link existing payment',
} as const

type DocumentActionCode = keyof typeof nativeDocumentActionLabels

export const isPaymentAllocationAction = (code: DocumentActionCode): boolean =>
  (paymentAllocationActions as readonly DocumentActionCode[]).includes(code)

export const MAX_APPROVAL_REASON_CHARACTERS = 2_000

interface FieldChange {
  /** The field's name in the document. */
  field: string
  label: string
  /** Null: not set. */
  before: string | null
  after: string | null
}

export type DocumentChange = FieldChange &
  (
    | { section: 'document'; row_name: null; row_index: null }
    /** A field of one of the document's rows. */
    | { section: 'item'; row_name: string; row_index: number }
  )

/** A change of a document that the assistant proposed. */
export interface ApprovalDocumentAction {
  action: DocumentActionCode
  reason: string | null
  creates_draft: boolean
  changes: DocumentChange[]
  /** Completed approvals on which this one depends. */
  dependencies: { request_id: string; receipt_digest: string }[]
}

export interface ApprovalInboxStatus {
  /** Alerts are on for this account. */
  enabled: boolean
  automaticSpokenPrompts: boolean
  /** The last refresh succeeded. */
  available: boolean
  /** The site tells by itself when its requests change. */
  backgroundPush: boolean
  voiceSupported: boolean
  items: { requestId: string; summary: string; voiceAvailable: boolean; manualAvailable: boolean }[]
  hasMore: boolean
  loading: boolean
  message: string
}

export type ApprovalAlertSettings = Pick<ApprovalInboxStatus, 'enabled' | 'automaticSpokenPrompts'>

export type VoiceIntent = 'approve' | 'reject'

export type ApprovalReviewPhase =
  | 'connecting'
  | 'reviewing'
  | 'preparing'
  | 'confirming'
  | 'speaking'
  | 'listening'
  | 'submitting'
  | 'completed'
  /** The decision may have been made: only its receipt can tell. */
  | 'uncertain'
  /** The person goes on by hand. */
  | 'manual'
  | 'closed'

interface ApprovalReviewAction {
  label: string
  voiceIntent: VoiceIntent | null
  available: boolean
  /** Names the choice in a review on screen; a spoken one has neither this nor what follows. */
  choiceId?: string
  reasonRequired?: boolean
  unavailableReason?: string | null
}

export interface ApprovalReviewState {
  viewId: string
  requestId: string
  phase: ApprovalReviewPhase
  mode: 'voice' | 'manual'
  summary: string
  actions: ApprovalReviewAction[]
  message: string
  documentAction?: ApprovalDocumentAction
  actionLabel?: string
  /** As the person gave it. */
  reason?: string
  /** While a prepared decision waits to be confirmed on screen. */
  confirmationId?: string
  /** The document's state after the decision. */
  nativeState?: string
}

export type ApprovalReviewEvent =
  | { type: 'state'; state: ApprovalReviewState }
  | { type: 'stop-capture' | 'stop-audio'; viewId: string }
  | { type: 'listen'; viewId: string; listenId: string; expiresAt: string }
  | { type: 'playback-start' | 'playback-done'; viewId: string; segmentId: string }
  | { type: 'audio'; viewId: string; segmentId: string; pcm: Uint8Array }

/** An earlier decision whose outcome isn't known yet. */
export interface ApprovalRecovery {
  recoveryId: string
  label: string
}

/** A request that may be read aloud as soon as the page asks for it. */
export interface PendingApprovalPrompt {
  promptId: string
  /** Milliseconds since the epoch. */
  expiresAt: number
}
