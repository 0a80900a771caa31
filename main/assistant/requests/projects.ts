/*
 * Serves the requests about projects and their files. Names, texts and ids are checked by readers
 * shared between creating and changing, so both follow the same limits. Deleting a project goes
 * through changeChats because chats are affected as well; other changes that need a key use
 * change, while creating a project and adding a file go through read without one.
 */
import {
  ATTACHMENT_ID,
  MAX_PROJECT_DESCRIPTION_LENGTH,
  MAX_PROJECT_INSTRUCTIONS_LENGTH,
  MAX_PROJECT_NAME_LENGTH,
  PROJECT_FILE_ID,
  type VynAiProjectInput,
} from '../../../shared/assistant/index.ts'
import { compact, exactObject, type Fields } from '../../../shared/checks.ts'
import { fail, positiveProjectId } from './input.ts'
import { AssistantCalls, type AssistantRequestServices } from './session.ts'

const FIELDS = ['name', 'description', 'instructions']

const readName = (value: unknown): string => {
  const name = typeof value === 'string' ? value.trim() : fail('That project name is invalid.')
  // Measured after trimming, so a name of one space is refused as empty.
  return name !== '' && name.length <= MAX_PROJECT_NAME_LENGTH
    ? name
    : fail('A project name must be between 1 and 120 characters.')
}

/**
 * Unlike a name, a text is neither trimmed nor required to have content: an empty one is valid and
 * can clear a description.
 */
const readText = (value: unknown, maximum: number, sentence: string): string =>
  typeof value === 'string' && value.length <= maximum ? value : fail(sentence)

/** Only the fields that are given. */
const projectFields = ({ name, description, instructions }: Fields): Partial<VynAiProjectInput> =>
  compact({
    name: name === undefined ? undefined : readName(name),
    description:
      description === undefined
        ? undefined
        : readText(
            description,
            MAX_PROJECT_DESCRIPTION_LENGTH,
            'A project description may be at most 2,000 characters.',
          ),
    instructions:
      instructions === undefined
        ? undefined
        : readText(
            instructions,
            MAX_PROJECT_INSTRUCTIONS_LENGTH,
            'Project instructions may be at most 8,000 characters.',
          ),
  })

const readNewProject = (value: unknown): VynAiProjectInput => {
  // A missing name and a blank one fail differently: readName has already refused ' ', so only an
  // undefined name gets as far as the sentence below.
  const { name, ...others } = projectFields(exactObject(value, FIELDS, 'That project is invalid.'))
  return { name: name ?? fail('Give the project a name.'), ...others }
}

const readChange = (value: unknown) => {
  const input = exactObject(value, ['projectId', ...FIELDS], 'That project change is invalid.')
  // No decimal reading happens here, so the number 7 is accepted and the text '7' is refused,
  // unlike the id of a chat.
  const id = positiveProjectId(input.projectId)
  // projectFields picks its three fields by name and ignores projectId, so an input with nothing
  // but the id gives an empty patch and is refused.
  const patch = projectFields(input)
  return Object.keys(patch).length > 0 ? { id, patch } : fail('There is nothing to change on this project.')
}

/**
 * Takes the sentence first and returns the reader, so that requests with the same shape can fail
 * in their own words.
 */
const readProject =
  (sentence: string) =>
  (value: unknown): number =>
    positiveProjectId(exactObject(value, ['projectId'], sentence).projectId)

const FILE_REQUEST_INVALID = 'That project file request is invalid.'

/**
 * Both kinds of file arrive under the name attachmentId; the pattern decides which kind is
 * accepted. A value that doesn't fit, such as 'a/b', never reaches the client.
 */
const readFile = (pattern: RegExp, sentence: string) => (value: unknown) => {
  const input = exactObject(value, ['projectId', 'attachmentId'], FILE_REQUEST_INVALID)
  const { attachmentId: file } = input
  return {
    id: positiveProjectId(input.projectId),
    file: typeof file === 'string' && pattern.test(file) ? file : fail(sentence),
  }
}

export const registerProjects = (services: AssistantRequestServices): void => {
  const { requests, vynAi } = services
  const calls = new AssistantCalls(services)
  requests.handle(
    'vynAiProjects',
    value => (value === undefined ? undefined : fail('That project list request is invalid.')),
    () => calls.read(session => vynAi.projects(session)),
  )
  // Project creation has no key argument, so nothing here marks a second attempt as the same one.
  requests.handle('vynAiCreateProject', readNewProject, project =>
    calls.read(session => vynAi.createProject(session, project)),
  )
  requests.handle('vynAiUpdateProject', readChange, ({ id, patch }) =>
    calls.change((session, key) => vynAi.updateProject(session, id, patch, key)),
  )
  // Its chats are in no project then.
  requests.handle('vynAiDeleteProject', readProject('That project request is invalid.'), id =>
    calls.changeChats((session, key) => vynAi.deleteProject(session, id, key)),
  )
  requests.handle('vynAiProjectFiles', readProject(FILE_REQUEST_INVALID), id =>
    calls.read(session => vynAi.projectFiles(session, id)),
  )
  const readAttachment = readFile(ATTACHMENT_ID, 'That attachment is not available.')
  // The id must fit ATTACHMENT_ID: what is added is an attachment, not yet a file of the project.
  requests.handle('vynAiAddProjectFile', readAttachment, ({ id, file }) =>
    calls.read(session => vynAi.addProjectFile(session, id, file)),
  )
  // Removal checks against PROJECT_FILE_ID instead, the pattern for files that a project already
  // holds.
  const readOwnFile = readFile(PROJECT_FILE_ID, 'That file is not available.')
  requests.handle('vynAiRemoveProjectFile', readOwnFile, ({ id, file }) =>
    calls.change((session, key) => vynAi.removeProjectFile(session, id, file, key)),
  )
}
