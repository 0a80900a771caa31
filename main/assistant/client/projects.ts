/*
 * Reads and changes projects and their files through the assistant transport, in the name of the
 * session each call is given. Arguments are checked before a request goes out and answers pass the
 * shared normalizers, so a caller gets a checked record or a thrown refusal. Creations go through
 * transport.create, which keeps the key of an unfinished attempt; updates and deletions take the
 * caller's key or make a new one per call. Adding a file also reads and writes the maps of the
 * uploads.
 */
import { randomUUID } from 'node:crypto'
import {
  ATTACHMENT_ID,
  acceptEach,
  MAX_PROJECT_DESCRIPTION_LENGTH,
  MAX_PROJECT_FILES,
  MAX_PROJECT_INSTRUCTIONS_LENGTH,
  MAX_PROJECT_NAME_LENGTH,
  MAX_PROJECTS,
  normalizeProject,
  normalizeProjectFile,
  PROJECT_FILE_ID,
  type VynAiDeleted,
  type VynAiProject,
  type VynAiProjectFile,
  type VynAiProjectInput,
} from '../../../shared/assistant/index.ts'
import { compact, fields } from '../../../shared/checks.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { boundedText, projectId, requiredName } from './arguments.ts'
import type { Uploads } from './attachments.ts'
import { type AssistantTransport, refuse } from './transport.ts'

/** The fields that are given, checked. */
const projectBody = ({ name, description, instructions }: Partial<VynAiProjectInput>) =>
  compact({
    name: name === undefined ? undefined : requiredName(name, 'project', MAX_PROJECT_NAME_LENGTH),
    description:
      description === undefined ? undefined : boundedText(description, 'description', MAX_PROJECT_DESCRIPTION_LENGTH),
    instructions:
      instructions === undefined
        ? undefined
        : boundedText(instructions, 'instructions', MAX_PROJECT_INSTRUCTIONS_LENGTH),
  })

/**
 * Both the adding and the removing of a file take the path from here. transport.create compares
 * it, as text, with the paths that were deleted, so a second way of building it would hide a
 * deletion from that check.
 */
const fileAddress = (project: number, file: string) => `/projects/${project}/files/${encodeURIComponent(file)}`

const normalizedProject = (value: unknown, expectedId?: number): { project: VynAiProject } => {
  const answer = fields(value)
  // The record may come wrapped as { project } or bare; null in the wrapper counts as not wrapped.
  const project = normalizeProject(answer.project ?? answer)
  // An update passes its own id, so an answer about project 8 to a change of project 7 is refused.
  // A creation has no id to compare yet. The request has already gone out by now, hence the true:
  // the same key may be sent again.
  return project && (expectedId === undefined || project.id === expectedId)
    ? { project }
    : refuse('Vyn returned an invalid project.', true)
}

/** Projects gather chats, files and instructions. */
export const projectMethods = (transport: AssistantTransport, uploads: Uploads) => ({
  async projects(session: DesktopSession): Promise<{ projects: VynAiProject[] }> {
    const { projects } = fields(await transport.request(session, 'GET', '/projects'))
    const isList = Array.isArray(projects)
    // A missing list may be asked for again, a list over the limit may not. It is refused whole,
    // whereas projectFiles cuts its list short.
    if (!isList || projects.length > MAX_PROJECTS) return refuse('Vyn returned an invalid project list.', !isList)
    return { projects: acceptEach(projects, normalizeProject) }
  },

  async createProject(
    session: DesktopSession,
    input: VynAiProjectInput,
    givenKey?: string,
  ): Promise<{ project: VynAiProject }> {
    // projectBody skips a name that is undefined. The empty text makes sure the name check runs
    // for a creation.
    const body = projectBody({ ...input, name: input.name ?? '' })
    return transport.create(session, '/projects', {
      input: body,
      write: () => ({ body }),
      read: answer => normalizedProject(answer),
      // This is the path deleteProject uses. When a repeated creation yields a project deleted
      // here in the meantime, the transport finds it by this path and asks for another one.
      addressOf: ({ project }) => `/projects/${project.id}`,
      givenKey,
    })
  },

  async updateProject(
    session: DesktopSession,
    project: number,
    patch: Partial<VynAiProjectInput>,
    key: string = randomUUID(),
  ): Promise<{ project: VynAiProject }> {
    const id = projectId(project)
    const body = projectBody(patch)
    // A patch that leaves no field in the body ends here, before anything is sent.
    if (Object.keys(body).length === 0) return refuse('There is nothing to change on this project.')
    return normalizedProject(await transport.request(session, 'PATCH', `/projects/${id}`, { body, key }), id)
  },

  /** Its chats stay, outside any project. */
  async deleteProject(
    session: DesktopSession,
    project: number,
    key: string = randomUUID(),
  ): Promise<VynAiDeleted<number>> {
    const id = projectId(project)
    // The third argument is what comes back when an earlier deletion went unanswered and the
    // project is now gone. It has to pass the check below.
    const answer = fields(await transport.delete(session, `/projects/${id}`, { deleted: true, id }, { key }))
    return answer.deleted === true && answer.id === id
      ? { deleted: true, id }
      : refuse('Vyn did not confirm that the project was deleted.', true)
  },

  async projectFiles(session: DesktopSession, project: number): Promise<{ files: VynAiProjectFile[] }> {
    const { files } = fields(await transport.request(session, 'GET', `/projects/${projectId(project)}/files`))
    if (!Array.isArray(files)) return refuse('Vyn returned an invalid project file list.', true)
    // The cut comes first, so unusable entries count towards the limit too.
    return { files: acceptEach(files.slice(0, MAX_PROJECT_FILES), normalizeProjectFile) }
  },

  /** The file must have been uploaded as an attachment before. */
  async addProjectFile(
    session: DesktopSession,
    project: number,
    attachmentId: string,
    givenKey?: string,
  ): Promise<{ file: VynAiProjectFile }> {
    const path = `/projects/${projectId(project)}/files`
    if (!ATTACHMENT_ID.test(attachmentId)) return refuse('That attachment is not available.')
    // The input decides which attempts count as the same. Two attachment ids with the same entry
    // in fileOf share one key while the first attempt is open; an id without an entry stands for
    // itself.
    return transport.create(session, path, {
      input: uploads.fileOf.get(attachmentId) ?? attachmentId,
      // One key must carry one body. If attachment A went out under a key without an answer and
      // the same file is then added as B, the key is the same and A is sent again.
      write: key => {
        const attachment_id = uploads.sentAs.get(key) ?? attachmentId
        uploads.sentAs.set(key, attachment_id)
        return { body: { attachment_id } }
      },
      read: answer => {
        const file = normalizeProjectFile(fields(answer).file ?? answer)
        return file ? { file } : refuse('Vyn returned invalid project file details.', true)
      },
      addressOf: ({ file }) => fileAddress(project, file.id),
      givenKey,
    })
  },

  async removeProjectFile(
    session: DesktopSession,
    project: number,
    fileId: string,
    key: string = randomUUID(),
  ): Promise<VynAiDeleted<string>> {
    const id = projectId(project)
    if (!PROJECT_FILE_ID.test(fileId)) return refuse('That file is not available.')
    const path = fileAddress(id, fileId)
    const answer = fields(await transport.delete(session, path, { deleted: true, id: fileId }, { key }))
    // The id may come back as a number: 42 confirms the file '42'. The caller gets its own text
    // back either way.
    return answer.deleted === true &&
      (answer.id === fileId || (typeof answer.id === 'number' && `${answer.id}` === fileId))
      ? { deleted: true, id: fileId }
      : refuse('Vyn did not confirm that the file was removed.', true)
  },
})
