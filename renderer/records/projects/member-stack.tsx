/*
 * Shows the first few members as pictures or initials, a count for the rest, and a plain figure
 * when there are none.
 */
import { UserRound } from 'lucide-react'
import { Picture } from '../../kit/index.ts'
import { avatarUrl, initialsFrom, useAppStore } from '../../shell/index.ts'
import styles from './member-stack.module.css'
import type { TaskMember } from './project-workspace.ts'

/**
 * Of five members three faces and '+2' appear; exactly three get no count.
 */
const SHOWN = 3

/** The faces of those who do a task. */
export const MemberStack = ({ members }: { members: readonly TaskMember[] }) => {
  const siteUrl = useAppStore(state => state.session?.siteUrl)
  // Holds the names of all members, also those without a face, so that the label tells what the
  // count hides.
  const names = members.map(({ name }) => name).join(', ')
  return (
    <span role="group" aria-label={members.length > 0 ? `Assigned to ${names}` : 'Unassigned'} className={styles.stack}>
      {members.slice(0, SHOWN).map(({ id, name, avatar }) => (
        <span key={id} title={name} className={styles.face}>
          <Picture address={avatarUrl(avatar, siteUrl)} alt={name}>
            {initialsFrom(name, '?')}
          </Picture>
        </span>
      ))}
      {members.length === 0 && (
        <span className={styles.face}>
          <UserRound />
        </span>
      )}
      {members.length > SHOWN && <span className={styles.more}>+{members.length - SHOWN}</span>}
    </span>
  )
}
