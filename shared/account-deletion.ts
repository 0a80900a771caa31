// Deleting the user's own Vyn account, as the POS service allows and reports it.

import type { BrowserProvider } from './session.ts'

/** The most that may be typed, in UTF-16 units. */
export const accountDeletionLimits = { confirmation: 500, reason: 500, password: 1_024 } as const

/** The user's account alone, or with the whole business. */
type AccountDeletionScope = 'individual' | 'business'

export interface AccountDeletionCapabilities {
  requestSupported: boolean
  scope: AccountDeletionScope
  title: string
  summary: string
  actionLabel: string
  deletesPersonalAccount: boolean
  deletesBusiness: boolean
  immediateDeletion: boolean
  gracePeriodDays: number
  /** What the user must type. Without one there is no way to confirm. */
  confirmationPhrase: string | null
  cancellation: 'none' | 'email_link'
  sharedBusinessRecords?: 'retained'
  personalProfile?: 'anonymized'
  accessRevocation?: 'immediate'
}

export interface AccountDeletionReceipt {
  id: string
  scope: AccountDeletionScope
  status: string
  requestedAt: string | null
  scheduledFor: string | null
  completedAt?: string | null
  daysRemaining: number
  reason: string | null
  reasonSupplied?: boolean
  retentionPolicy?: string
}

export interface AccountDeletionSubscriptionManagement {
  externalSubscriptionMayContinue: boolean
  platforms: ('ios' | 'android')[]
  message: string | null
}

export interface AccountDeletionPolicy {
  capabilities: AccountDeletionCapabilities
  request: AccountDeletionReceipt | null
  subscriptionManagement: AccountDeletionSubscriptionManagement
}

export interface AccountDeletionWorkflow {
  workflowId: string
  policy: AccountDeletionPolicy
}

export interface AccountDeletionResult extends AccountDeletionPolicy {
  created: boolean
  accessRevoked: boolean
}

export type AccountDeletionIdentityCheck = { method: 'password'; password: string } | { method: BrowserProvider }

export type AccountDeletionReauthentication =
  /** `expiresIn` in seconds. */
  { reauthenticated: true; method: 'password'; expiresIn: number } | { reauthenticated: true; method: BrowserProvider }

export interface AccountDeletionSubmitInput {
  workflowId: string
  confirmation: string
  reason?: string
}
