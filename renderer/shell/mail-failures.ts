// Why the assistant cannot use an ERPNext mailbox: the service's codes in words.

const noAnswer =
  "Your ERPNext site did not answer Vyn's mailbox request. Try again in a minute; if it persists, ask your administrator."
/**
 * For codes that mean an answer came but was not valid. The sentence for no answer also serves as
 * the fallback for unknown codes.
 */
const unverifiedAnswer =
  'Your ERPNext mailbox service gave an answer Vyn could not verify. Ask your administrator to update the Orvanta app on the site.'

/**
 * Holds codes and reasons in one table, and the lookup is case-sensitive: "PAUSED" has a sentence,
 * "paused" has none. The type promises a string for any key, so a key from outside has to be
 * checked before it is read.
 */
export const NATIVE_MAIL_SENTENCES: Readonly<Record<string, string>> = {
  ENTERPRISE_ONLY:
    'Vyn AI can read email and save drafts for Vyn POS businesses but cannot send, reply or label; sending through Vyn AI is available for Vyn Enterprise (ERPNext) only.',
  ERPNEXT_ONLY:
    'In Vyn Enterprise replies and new emails are sent from your ERPNext mailbox so they are recorded on the document; personal connected accounts are read-only here.',
  PERMISSION_MODE:
    'This conversation is read-only, so Vyn AI can read mail but not send, reply or draft. Switch the conversation to Auto or Full access.',
  NOTHING_PREPARED:
    'I did not send anything. Choose "Send N messages xxxxxxxx" on a fresh card, or tell me what to change.',
  AUTOMATED_SENDER: 'That message is from an automated sender (no-reply or mailing list); I did not reply.',
  NATIVE_OUTBOX_STATE_CONFLICT:
    'The original email changed after you approved; nothing was sent. Read it again and I will prepare a new reply.',
  DELIVERY_UNCERTAIN:
    'Delivery is unconfirmed; ERPNext kept the receipt. It will not be sent again automatically; check the Outbox before asking for a new send.',
  PAUSED: 'ERPNext has outgoing email paused (System Settings > Email). Nothing was sent; ask the administrator.',
  ATTACHMENTS_UNSUPPORTED:
    'Attachments cannot be added to ERPNext mail yet; the reply still links to the document. Send the file separately or describe it.',
  no_user_email_membership:
    'You have no ERPNext mailbox assigned for Vyn AI. Ask your ERPNext System Manager to open your User record > Email > User Emails, add the Email Account and tick Enable Outgoing for replies (or grant a shared mailbox under Vyn AI Billing Settings > Mailbox access).',
  dispatch_unavailable:
    'Your ERPNext site can show mail but cannot send from Vyn AI yet: the Orvanta app update that adds the Email Outbox has not been applied. Ask your administrator to run the Orvanta app migration.',
  VYN_AI_NATIVE_COMMUNICATIONS_UNAVAILABLE: noAnswer,
  NATIVE_UNAVAILABLE: noAnswer,
  ENTERPRISE_CONTEXT_MISSING: noAnswer,
  CLAIM_ERROR: noAnswer,
  DISABLED: noAnswer,
  VYN_AI_NATIVE_COMMUNICATIONS_INVALID: unverifiedAnswer,
  NATIVE_INVALID: unverifiedAnswer,
  CONNECTION_NOT_FOUND: 'That ERPNext mailbox is no longer assigned to you. Ask me to list your mailboxes again.',
  UNSUPPORTED_OPERATION: 'That email step is not available in this conversation mode.',
}

/** The sentence for a mailbox's status; its reason says more than its code. */
export const nativeMailReason = (code?: string | null, reason?: string | null): string => {
  // The order of the array gives the reason priority. NATIVE_UNAVAILABLE with the reason
  // "dispatch_unavailable" yields the sentence about the missing app update, while PAUSED with an
  // unlisted reason falls through to the sentence for PAUSED. Null, undefined and empty values are
  // skipped. The own-key test matters because a plain lookup of "constructor" would find a
  // function inherited from Object.
  const key = [reason, code].find(candidate => candidate && Object.hasOwn(NATIVE_MAIL_SENTENCES, candidate))
  // When neither is listed, the user reads that the site did not answer. A new code from the
  // service gets that sentence too until it has a row in the table.
  return (key && NATIVE_MAIL_SENTENCES[key]) || noAnswer
}
