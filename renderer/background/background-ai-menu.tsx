/*
 * Offers settings, pause or resume, and quit as menu entries. The pause entry appears once a
 * status is there and the work is enabled, and it asks for the opposite of the status shown. A
 * refused change leads to the settings page, while a failed quit is passed over.
 */
import { Pause, Play, Power, Settings } from 'lucide-react'
import { desktopBridge } from '../desktop-bridge.ts'
import { MenuItem } from '../kit/index.ts'
import { navigate } from '../shell/index.ts'
import { useBackgroundStatus } from './use-background-status.ts'

const openSettings = () => navigate('/settings/background-ai')

/** The entries of the profile menu. */
export const BackgroundAiMenu = () => {
  const service = desktopBridge().backgroundAi
  const { status } = useBackgroundStatus(service)
  return (
    <>
      <MenuItem icon={Settings} onSelect={openSettings}>
        Background AI settings
      </MenuItem>
      {status?.enabled && (
        <MenuItem
          icon={status.paused ? Play : Pause}
          onSelect={() => void service.configure({ paused: !status.paused }).catch(openSettings)}
        >
          {status.paused ? 'Resume background AI' : 'Pause background AI'}
        </MenuItem>
      )}
      <MenuItem icon={Power} onSelect={() => void service.quit().catch(() => undefined)}>
        Quit Orvanta
      </MenuItem>
    </>
  )
}
