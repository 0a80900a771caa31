/*
 * Draws the account's menu in the top bar: who is signed in, what the desktop app offers, and the
 * way out. The caller holds whether the menu is open, while the deletion dialog has a state of its
 * own here. Logging out and losing access through a deletion both end in the caller's onLogout.
 */
import { ChevronDown, Info, RefreshCw, Trash2, UserRound } from 'lucide-react'
import { useState } from 'react'
import type { RendererSession } from '../../../shared/session.ts'
import { BackgroundAiMenu } from '../../background/index.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Menu, MenuItem, MenuSeparator, Picture } from '../../kit/index.ts'
import { AccountDeletionDialog } from '../../session/index.ts'
import { avatarUrl, initialsFrom } from '../../shell/index.ts'
import styles from './profile-menu.module.css'

/**
 * Which items appear depends on two things: the bridge tells whether this build can look for
 * updates, and the session's backend decides whether the account can be deleted from here.
 */
export const ProfileMenu = ({
  session,
  open,
  onOpenChange,
  onLogout,
}: {
  session: RendererSession
  open: boolean
  onOpenChange: (open: boolean) => void
  onLogout: () => Promise<void>
}) => {
  const { user, siteUrl, backend } = session
  // Kept apart from the menu's open state, and the dialog is rendered beside the Menu, not in it.
  // So the dialog stays when the menu closes after the item was chosen.
  const [deleting, setDeleting] = useState(false)
  const { app } = desktopBridge()
  // Used twice: handed to the picture in the opener as its content, and shown alone in the
  // summary.
  const initials = initialsFrom(user.fullName)

  return (
    <>
      <Menu
        open={open}
        onOpenChange={onOpenChange}
        width={264}
        trigger={
          <button type="button" className={styles.opener} aria-label={`Profile of ${user.fullName}`}>
            <span className={styles.avatar} aria-hidden="true">
              <Picture address={avatarUrl(user.avatar, siteUrl)}>{initials}</Picture>
            </span>
            <ChevronDown size={14} />
          </button>
        }
      >
        <div className={styles.summary}>
          <span className={styles.avatar} aria-hidden="true">
            {initials}
          </span>
          <span className={styles.words}>
            <strong>{user.fullName}</strong>
            <small>{user.email}</small>
          </span>
        </div>
        <MenuSeparator />
        {app.canCheckForUpdates && (
          <MenuItem icon={RefreshCw} onSelect={() => void app.checkForUpdates().catch(() => undefined)}>
            Check for updates
          </MenuItem>
        )}
        <MenuItem icon={Info} onSelect={() => void app.showAbout().catch(() => undefined)}>
          About Orvanta
        </MenuItem>
        {backend === 'vyn' && (
          <MenuItem icon={Trash2} danger onSelect={() => setDeleting(true)}>
            Delete account
          </MenuItem>
        )}
        <BackgroundAiMenu />
        <MenuItem icon={UserRound} onSelect={() => void onLogout()}>
          Log out
        </MenuItem>
      </Menu>
      {deleting && (
        <AccountDeletionDialog session={session} onClose={() => setDeleting(false)} onAccessRevoked={onLogout} />
      )}
    </>
  )
}
