/*
 * Registers the two requests that open a file dialog, one to save an export and one to read a
 * product image. Both handlers check the session first, so no dialog opens for a user without the
 * inventory right.
 */
import type { Dialogs } from '../../../platform/index.ts'
import { type LiveWindow, type Requests, unread } from '../../core/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { assertRendererWorkspace, hasPermission } from '../policy/access.ts'
import { selectProductMedia } from './product-media.ts'
import { saveExport } from './save-export.ts'

interface ChosenFileServices {
  currentSession(): DesktopSession | null
  dialogs: Pick<Dialogs, 'openFiles' | 'saveFile'>
  liveWindow: LiveWindow
}

/** Exports that are saved, and images that are read, where the user says. */
export const registerChosenFiles = (
  requests: Requests,
  { currentSession, dialogs, liveWindow }: ChosenFileServices,
): void => {
  // Asks for the session anew on each request. A missing workspace fails before the right is
  // looked at.
  const assertInventory = () => {
    const session = currentSession()
    assertRendererWorkspace(session)
    if (!hasPermission(session, 'inventory')) throw new Error('The requested data scope is not available')
  }
  requests.handle('saveFile', unread, request => {
    assertInventory()
    return saveExport(request, dialogs, liveWindow)
  })
  requests.handle('selectProductMedia', unread, value => {
    assertInventory()
    // Only undefined is accepted; even null is refused, before the dialog opens.
    if (value !== undefined) throw new Error('This product media request is not supported')
    return selectProductMedia(dialogs, liveWindow)
  })
}
