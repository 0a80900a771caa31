/*
 * Remembers on disk which request versions have been claimed for automatic prompts, so that each
 * is claimed once. Both public methods compute the same digest and look for it in the file, inside
 * the file's exclusive section. claim also adds it, and load is strict, because a history that
 * can't be read must not pass for an empty one.
 */
import type { Os } from '../../../platform/index.ts'
import { allDifferent, z } from '../../../shared/checks.ts'
import type { StateFile } from '../../core/index.ts'
import type { ApprovalIdentity, ApprovalRequest } from '../records/records.ts'
import { digest } from '../records/texts.ts'
import { canonicalDigest } from '../words/voice-context.ts'

const MAX_AUTOMATIC_APPROVAL_CLAIMS = 2_000
const MAX_FILE_CHARACTERS = 150_000

const history = z.object({
  version: z.literal(1),
  claims: z.array(digest).max(MAX_AUTOMATIC_APPROVAL_CLAIMS).refine(allDifferent),
})

/** One version of a request, for one person on one device. */
const automaticApprovalClaim = (identity: ApprovalIdentity, request: ApprovalRequest): string => {
  // Only these three fields identify the person and device, so a change elsewhere in the identity
  // doesn't make a request new.
  const { site, actor, device } = identity
  const { request_id, request_revision, request_digest, revision, document_digest, policy_digest } = request
  return canonicalDigest({
    identity: { site, actor, device },
    request: { request_id, request_revision, request_digest, revision, document_digest, policy_digest },
  })
}

/** What was ever read aloud by itself: nothing is a second time, not even after a crash. */
export class AutomaticApprovalPromptStore {
  constructor(
    private readonly file: StateFile,
    private readonly os: Os,
  ) {}

  async isClaimed(identity: ApprovalIdentity, request: ApprovalRequest): Promise<boolean> {
    return this.file.exclusive(async () => (await this.load()).includes(automaticApprovalClaim(identity, request)))
  }

  /** False when this version has been claimed before. */
  claim(identity: ApprovalIdentity, request: ApprovalRequest): Promise<boolean> {
    return this.file.exclusive(async () => {
      const claim = automaticApprovalClaim(identity, request)
      const claims = await this.load()
      if (claims.includes(claim)) return false
      // A full history refuses instead of dropping its oldest claim, which could then be prompted
      // a second time.
      if (claims.length >= MAX_AUTOMATIC_APPROVAL_CLAIMS)
        throw new Error('Automatic approval prompt history is full. Use manual native review.')
      // Awaited before true is returned, so a caller that waits for the answer acts only once the
      // claim is stored.
      await this.file.replaceDurably(JSON.stringify({ version: 1, claims: [...claims, claim] }), this.os)
      return true
    })
  }

  private async load(): Promise<string[]> {
    const stored = await this.file.read()
    // Only a missing file means that nothing was claimed. Unreadable, overlong or malformed
    // content throws.
    if (stored.kind === 'missing') return []
    const read =
      stored.kind === 'content' && stored.text.length <= MAX_FILE_CHARACTERS
        ? history.safeParse(JSON.parse(stored.text))
        : null
    if (!read?.success) throw new Error('Automatic approval prompt history is unavailable.')
    return read.data.claims
  }
}
