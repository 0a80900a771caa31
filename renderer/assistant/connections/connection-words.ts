/*
 * Holds the wording of the connections page, and the small functions that choose between
 * sentences. Tables keyed by a type fail to compile when a category or status has no label;
 * lookups by a free provider id need a fallback instead.
 */
import type { VynAiConnection, VynAiConnectionProvider } from '../../../shared/assistant/index.ts'
import type { CommunicationAccount } from '../../../shared/communications.ts'

export type Category = VynAiConnectionProvider['category']

/**
 * The page builds its provider panels by walking this list, so a category left out here would hide
 * its providers. The compiler doesn't notice such a gap.
 */
export const categoryOrder: readonly Category[] = ['email', 'calendar', 'storage', 'messaging', 'other']

export const vynAiConnectionCategoryLabel: Readonly<Record<Category, string>> = {
  email: 'Email',
  calendar: 'Calendar',
  storage: 'Files and storage',
  messaging: 'Messaging',
  other: 'Other tools',
}

export const vynAiConnectionStatusLabel: Readonly<Record<VynAiConnection['status'], string>> = {
  active: 'Connected',
  needs_reauth: 'Sign in again',
  revoked: 'Disconnected',
}

const providerSummaries: Readonly<Record<string, string>> = {
  google: 'Read your inbox, reply and send email from your Gmail account.',
  microsoft: 'Read your inbox, reply and send email from your Outlook account.',
  imap_smtp: 'Professional email on your own domain, or any provider with IMAP and SMTP.',
}

/**
 * Takes the first text that isn't empty: the listed summary, the one above, then the general
 * sentence. An unlisted microsoft gets the Outlook text, an unlisted harbour the last one.
 */
export const vynAiConnectionProviderSummary = (
  provider: string,
  providers: readonly VynAiConnectionProvider[],
): string =>
  providers.find(offered => offered.provider === provider)?.scopes_summary ||
  (Object.hasOwn(providerSummaries, provider) && providerSummaries[provider]) ||
  'Let Vyn AI work with this tool on your behalf.'

/**
 * Either outgoing capability settles the answer before canRead is looked at.
 */
export const mailboxAccess = ({ capabilities, canRead }: CommunicationAccount): string => {
  if (capabilities.includes('message.reply') || capabilities.includes('message.send'))
    return 'Read and reply from ERPNext'
  return canRead ? 'Read only (outgoing not enabled)' : 'No access'
}

/**
 * Zero takes the plural: counted(0, 'account') gives "0 accounts". A word that doesn't just add an
 * s needs its own plural, as "mailboxes" does.
 */
export const counted = (count: number, one: string, many = `${one}s`): string => `${count} ${count === 1 ? one : many}`

export const texts = {
  posCardAudience: 'Vyn AI does not send or reply for Vyn POS.',
  posEmpty:
    'Nothing connected yet. Connect an email account below and Vyn AI can read your inbox, summarise it and save drafts for you to send. Sending and replying through Vyn AI are available on Vyn Enterprise only.',
  enterpriseEmpty: 'No personal accounts connected. Your ERPNext mailboxes above are what Vyn AI uses for email.',
  enterpriseEmailRow: 'Vyn AI reads this account and saves drafts; replies go from your ERPNext mailbox.',
  mailboxLoadError: 'Vyn could not load your ERPNext mailboxes. Try again.',
}
