/*
 * Turns an entry of the workspace's file list into the reference handed to the assistant, with the
 * session's backend deciding its `source`.
 */
import type { VynAiReference } from '../../shared/assistant/references.ts'
import type { RendererSession } from '../../shared/session.ts'
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'

export const referenceSourceFor = (session: RendererSession | null): VynAiReference['source'] =>
  session?.backend === 'vyn' ? 'vyn_pos' : 'enterprise'

/**
 * The entry's `name` is the id either way. `b.txt` in folder `a` gets the path `a/b.txt`, at the
 * top just `b.txt`.
 */
export const referenceFor = (
  { name, fileName, folder, isFolder }: WorkspaceFileItem,
  source: VynAiReference['source'],
): VynAiReference =>
  isFolder
    ? { kind: 'folder', source, id: name, path: name, name: fileName }
    : { kind: 'file', source, id: name, path: folder === '' ? fileName : `${folder}/${fileName}`, name: fileName }
