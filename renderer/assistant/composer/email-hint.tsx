import { Mail } from 'lucide-react'
import { Notice } from '../../kit/index.ts'
import { Link, useAppStore } from '../../shell/index.ts'
import { hasActiveVynAiEmailConnection } from '../connections/connected-accounts.ts'
import { useVynAiConnections } from '../connections/use-connections.ts'
import { useConversation, useConversationState } from '../engine/index.ts'

const EMAIL = /\b(e-?mails?|inbox|mail|mailbox|gmail|outlook|send|sending|reply\s+to|replying\s+to)\b/i

export const draftMentionsEmail = (draft: string): boolean => EMAIL.test(draft)

/** Whoever writes of mail learns that the assistant could read theirs. A workspace has mailboxes of its own. */
export const EmailHint = () => {
  const hasMailboxes = useAppStore(({ session }) => session?.backend === 'erpnext')
  const isDismissed = useConversationState(state => state.emailHintDismissed)
  return !hasMailboxes && !isDismissed && <Hint />
}

const Hint = () => {
  const { change } = useConversation()
  const isMentioned = useConversationState(({ draft }) => draftMentionsEmail(draft))
  const { loaded, error, connections, providers } = useVynAiConnections()
  const offered = providers.filter(({ category, available }) => category === 'email' && available)
  const isKnown = loaded && error === ''
  const isWanted = isMentioned && offered.length > 0 && !hasActiveVynAiEmailConnection({ connections, providers })
  if (!isKnown || !isWanted) return null
  const account = offered.some(({ provider }) => provider === 'google') ? 'your Gmail' : 'an email'
  return (
    <Notice
      tone="neutral"
      icon={Mail}
      action={<Link to="/settings/connections">Open Connections</Link>}
      dismissLabel="Dismiss email hint"
      onDismiss={() => change({ emailHintDismissed: true })}
    >
      {`Connect ${account} account to let Vyn read your inbox`}
    </Notice>
  )
}
