import { desktopBridge } from '../../desktop-bridge.ts'
import type { Conversation } from '../engine/index.ts'
import type { Library } from '../library/library.ts'

/** Lets the user choose a file, which is uploaded and then belongs to the project. Fails with what went wrong. */
export const addProjectFile = async (
  { get, change }: Pick<Conversation, 'get' | 'change'>,
  library: Pick<Library, 'addProjectFile'>,
  projectId: number,
): Promise<void> => {
  const service = desktopBridge().vynAi
  if (get().addingProjectFile) return
  change({ addingProjectFile: true })
  try {
    const file = await service.selectAttachment()
    if (file) await library.addProjectFile(projectId, file.id)
  } finally {
    change({ addingProjectFile: false })
  }
}
