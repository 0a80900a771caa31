import type { RendererSession } from '../../shared/session.ts'
import { mayChangeDocuments } from '../../shared/workspace-files.ts'
import { useAppStore } from './app-store.ts'
import { releaseCapabilities } from './release-capabilities.ts'
import { FILES_OFF_REASON, useWorkspaceCapabilities, type WorkspaceAnswer } from './workspace-capabilities.ts'

export interface FilesAccess {
  /** The files of the business may be opened. */
  enabled: boolean
  /** They may be uploaded, moved, renamed and deleted. */
  write: boolean
  /** False while the server's answer is awaited. */
  resolved: boolean
  /** Why they are off, when there is something to tell. */
  reason: string
}

export const notOffered: FilesAccess = { enabled: false, write: false, resolved: true, reason: '' }

/** What the build and the session allow, before any switch of the server. */
export const releaseFilesAccess = (session: RendererSession | null): Pick<FilesAccess, 'enabled' | 'write'> => {
  if (!session) return { enabled: false, write: false }
  if (session.backend !== 'vyn') return { enabled: releaseCapabilities.files, write: releaseCapabilities.files }
  const documents = session.vynCapabilities?.documents ?? 'unavailable'
  const write = mayChangeDocuments(documents)
  return { enabled: write || documents === 'read_only', write }
}

export const filesAccessFor = (session: RendererSession | null, workspace: WorkspaceAnswer): FilesAccess => {
  const release = releaseFilesAccess(session)
  if (!release.enabled) return notOffered
  if (session?.backend !== 'vyn') {
    if (!workspace.resolved) return { ...notOffered, resolved: false }
    const files = workspace.capabilities?.files
    if (files && !files.enabled) return { ...notOffered, reason: files.reason ?? FILES_OFF_REASON }
  }
  return { ...release, resolved: true, reason: '' }
}

/** Whether the current account may open and change the files of the business. */
export const useFilesAccess = (): FilesAccess => {
  const session = useAppStore(state => state.session)
  const workspace = useWorkspaceCapabilities(releaseFilesAccess(session).enabled)
  return filesAccessFor(session, workspace)
}
