// Everything that the chat says about the state of a turn. Words in braces are filled in by `fillTurnText`.

export const TURN_TEXTS = {
  sending: { pill: 'Sending…', meta: 'Sending your message…' },
  stopping: { pill: 'Stopping…', meta: 'Stopping…' },
  queued: { pill: 'Queued', meta: 'Sent. Vyn AI usually starts within a few seconds.' },
  queuedNotStarted: {
    pill: 'Queued · {elapsed} — Vyn AI has not started yet',
    meta: 'Vyn AI has not picked this up yet. This normally means another reply for your account is still finishing.',
  },
  /** What it means is told by the service. */
  queuedDelayed: { pill: 'Queued · {elapsed} — {reason}' },
  queuedNotResponding: {
    pill: 'Queued · {elapsed} — Vyn AI is not responding',
    meta: 'Vyn AI has not reported anything for 5 minutes. Your message is saved; you can stop it and send it again.',
  },
  working: {
    pill: 'Working · {elapsed}',
    meta: 'Vyn AI is working. Send another message now and it will be queued for after this one.',
  },
  workingStalled: {
    pill: 'Working · {elapsed} — no progress for {minutes} min',
    meta: 'Vyn AI has not reported progress for {minutes} minutes. It may still be running a long step. You can wait, check status, or stop it.',
  },
  waitingQuestion: { pill: 'Waiting for your answer', meta: 'Answer the question above to continue.' },
  waitingApproval: {
    pill: 'Waiting for approval',
    meta: 'Approve {document} in Approvals to continue.',
    metaWithoutDocument: 'Approve the pending document in Approvals to continue.',
  },
  blocked: {
    pill: 'Blocked',
    meta: 'Vyn AI stopped at a step it could not complete. See the reply above for the exact reason and next step.',
  },
  blockedWithoutReply: {
    pill: 'Blocked',
    meta: 'Vyn AI could not finish this request{reason}. Nothing from it is confirmed. Send it again.',
  },
  notStarted: {
    pill: 'Not started',
    meta: 'This message was not run. See the notice above for the reason and when to try again.',
  },
  stopped: {
    pill: 'Stopped',
    meta: 'Stopped. If a record change was running, check it before asking again.',
  },
  idle: { pill: '', meta: 'Vyn AI can make mistakes. Check important figures against your records.' },

  /** Why a queued turn waits, by the service's code. */
  delayReasons: {
    previous_reply_settling: 'closing out your previous reply',
    allowance_reserved_by_others: 'shared allowance in use',
    tenant_busy: 'finishing other work',
    claim_error: 'retrying after a server problem',
    db_contention: 'retrying after a server problem',
    same_turn_dispatched: 'already being handled',
    previous_reply_settled_forced: 'previous reply released',
    default: 'waiting to start',
  },
  actions: {
    stop: 'Stop',
    check_status: 'Check status',
    send_again: 'Send again',
    retry_with_guidance: 'Retry with guidance',
    what_blocked: 'What blocked this?',
    open_approvals: 'Open Approvals',
    try_again_after: 'Try again after {time}',
    reconnect: 'Reconnect',
    contact_admin: 'Contact administrator',
    new_chat: 'Start a new chat',
    copy_admin_request: 'Copy request for admin',
  },
  /** Of notices that bring no text of their own. */
  recovery: {
    interrupted:
      'Vyn AI was interrupted before it finished this reply. Nothing from it is confirmed. Send your message again.',
    publication_failed:
      'Vyn AI finished but could not save its reply. Nothing else was changed. Send your message again.',
    recovery_blocked:
      'Vyn AI restarted while working on this and could not recover the reply. Nothing from it is confirmed. Send your message again.',
    route_unavailable:
      'Vyn AI could not reach the tools it needed for this reply. Nothing from it is confirmed. Send your message again.',
    worker_exception:
      'Vyn AI hit an internal problem while working on this. Nothing from it is confirmed. Send your message again.',
    no_answer: 'Vyn AI finished without producing a reply. Nothing from it is confirmed. Send your message again.',
    stalled:
      'Vyn AI stopped reporting progress, so this attempt was closed. Nothing from it is confirmed. Send your message again.',
    access_revoked: 'Your Vyn AI access changed while this reply was running, so it stopped.',
    chat_unavailable: 'This chat could not be started. Start a new chat to continue.',
    stopped: 'Stopped by you. If a record change was running at that moment, check it before asking again.',
    missing_terminal_message:
      'Vyn AI’s reply to this message was not saved. Nothing from it is confirmed. Send your message again.',
  },
  blockedReply: {
    heading: 'Vyn could not finish this request',
    sameResult:
      'Vyn reached the same result after retrying. Tell it what to change, ask what blocked it, or do this step by hand.',
    sameBody: 'Same result as above — see the reason and next step there.',
    whatBlockedFollowUp:
      'Explain exactly which step failed, the error you received in plain words, and what you need from me to finish.',
    /** The owner writes on from here. */
    retryPrefill: 'Try again. Last time you stopped because: {reason}. This time: ',
    needsReview: 'Needs your review',
    details: {
      step: 'Step',
      category: 'What kind of problem',
      reason: 'What Vyn was told',
      documents: 'Documents involved',
      confirmed: 'Confirmed state',
      attempt: 'Attempt',
    },
    categories: {
      safety_gate: 'Vyn AI’s own safety check declined the step',
      site_error: 'The business records system refused or failed the step',
      permission: 'Your user is not permitted to do this',
      approval: 'An approval is needed first',
      budget: 'Time or allowance for this request ran out',
      system: 'A system problem on Vyn’s side',
    },
  },
  activity: {
    incomplete: 'Incomplete',
    stopped: 'Stopped',
    couldNotComplete: '{label} — could not complete',
    stepsCouldNotComplete: '{count} steps could not complete',
    stepRecovered: '{label} — step failed, recovered',
    stepsRecovered: '{count} steps failed, recovered',
    outcomeFailed: 'The request did not finish. The step that stopped it is marked below.',
    outcomeStopped: 'Stopped. Completed operations below remain recorded.',
  },
  documentWork: {
    pendingApproval: 'Waiting for {approver} to approve in Approvals',
    anApprover: 'an approver',
  },
} as const

/** What a notice or the state of a turn offers to do. */
export type TurnAction = keyof typeof TURN_TEXTS.actions

/** A word without a value stays as it is, braces and all. */
export const fillTurnText = (template: string, values: Readonly<Record<string, string | number>>): string =>
  template.replace(/\{(\w+)\}/g, (placeholder, word) =>
    Object.hasOwn(values, word) ? String(values[word]) : placeholder,
  )
