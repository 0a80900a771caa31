// What may be sent to the files methods of a workspace.

import { UNSUPPORTED_REQUEST } from './api-request.ts'
import { allDifferent, line, read, textOrEmpty, wholeNumber, z } from './checks.ts'
import { type ApiPolicyEntry, entriesByPath } from './endpoint-policy.ts'
import { isFileName, isFileOrFolderRecordName, isFileRecordName, isFolderPath } from './file-names.ts'
import { FILES_MAX_UPLOAD_BYTES, FILES_MAX_UPLOAD_FILES, FILES_PAGE_SIZE } from './workspace-files.ts'

/** The declared sizes of one upload request together. */
const FILES_MAX_REQUEST_BYTES = 45 * 1024 * 1024
/**
 * Holds for moving and deleting alike; 200 names pass, 201 do not.
 */
export const FILES_MAX_BATCH_NAMES = 200

/**
 * Refuses unknown members, where z.object would drop them silently. The assertion below hands back
 * no parsed copy, so a dropped member would still be in the caller's value.
 */
const record = z.strictObject
const folder = z.string().refine(value => isFolderPath(value, 'home'))
const fileName = z.string().refine(isFileName)
const fileRecord = z.string().refine(isFileRecordName)
const anyRecord = z.string().refine(isFileOrFolderRecordName)
/**
 * At least one name, and none twice.
 */
const records = z.array(anyRecord).min(1).max(FILES_MAX_BATCH_NAMES).refine(allDifferent)
/** Neither true nor "1". */
const flag = z.literal([0, 1])

/**
 * The type is a bare pair such as text/plain: the pattern has no room for a semicolon or a space,
 * so parameters like a charset are refused.
 */
const uploadFile = record({
  name: fileName,
  size: wholeNumber(FILES_MAX_UPLOAD_BYTES),
  mimeType: line(120).regex(/^[\w.+-]+\/[\w.+-]+$/),
})
/**
 * Each file may keep its own limit and the request still be too large, hence the sum. 25 MB and 20
 * MB make exactly 45 MB and pass.
 */
const uploadFiles = z
  .array(uploadFile)
  .min(1)
  .max(FILES_MAX_UPLOAD_FILES)
  .refine(files => files.reduce((sum, { size }) => sum + size, 0) <= FILES_MAX_REQUEST_BYTES)

/**
 * The keys are endpoint names, by which the assertion finds the schema. Members are required
 * unless marked optional.
 */
const parameters = {
  list: record({
    folder,
    search: textOrEmpty(140).optional(),
    page: wholeNumber(100_000),
    page_size: wholeNumber(FILES_PAGE_SIZE),
  }),
  search: record({ text: line(140), kind: z.enum(['file', 'folder']), limit: wholeNumber(50) }),
}

const bodies = {
  create_folder: record({ name: fileName, parent: folder }),
  upload: record({ folder, extract: flag, keep_archive: flag, files: uploadFiles }),
  unzip: record({ name: fileRecord, keep_archive: flag.optional() }),
  move: record({ names: records, folder }),
  rename: record({ name: anyRecord, file_name: fileName }),
  delete: record({ names: records }),
}

export type FilesReading = keyof typeof parameters
export type FilesWriting = keyof typeof bodies

export const desktopFilesPath = (method: string): string => `/api/method/orvanta.desktop_files.${method}`

type FilesEntry = ApiPolicyEntry<FilesReading, 'GET'> | ApiPolicyEntry<FilesWriting, 'POST'>

/**
 * The compiler refuses a name here that has no schema above. The reverse goes unnoticed: a schema
 * whose name is not listed gets no path, and requests for it are refused.
 */
const reading = ['list', 'search'] as const
const writing = ['create_folder', 'upload', 'unzip', 'move', 'rename', 'delete'] as const

/**
 * Without "as const" the method would widen to string and no longer fit FilesEntry.
 */
export const desktopFilesRequestPolicy: readonly FilesEntry[] = [
  ...reading.map(endpoint => ({ endpoint, method: 'GET', path: desktopFilesPath(endpoint) }) as const),
  ...writing.map(endpoint => ({ endpoint, method: 'POST', path: desktopFilesPath(endpoint) }) as const),
]

/**
 * Built when the module loads, so a path that stands twice fails at once and not at the first
 * request.
 */
const policyByPath = entriesByPath(desktopFilesRequestPolicy)

const values = z.record(z.string(), z.unknown())
/**
 * The method chooses the form. Both forms are strict, so a GET with a body is refused even if the
 * body is empty.
 */
const requestShape = z.discriminatedUnion('method', [
  record({ method: z.literal('GET'), path: z.string(), params: values }),
  record({ method: z.literal('POST'), path: z.string(), body: values }),
])

type DesktopFilesRequest = z.output<typeof requestShape>

/** An upload is checked by its description; the request itself carries the file's bytes. */
export function assertDesktopFilesRequest(value: unknown): asserts value is DesktopFilesRequest {
  // First the outer form, then the path, then the values. Each step fails with the same message,
  // so the caller does not learn which one refused.
  const request = read(requestShape, value, UNSUPPORTED_REQUEST)
  const entry = policyByPath.get(request.path)
  // Both methods are compared: a known path with the wrong method falls through to the error. The
  // comparison also narrows the entry, so its endpoint is sure to be a key of the table it is
  // looked up in.
  if (entry?.method === 'GET' && request.method === 'GET')
    read(parameters[entry.endpoint], request.params, UNSUPPORTED_REQUEST)
  else if (entry?.method === 'POST' && request.method === 'POST')
    read(bodies[entry.endpoint], request.body, UNSUPPORTED_REQUEST)
  else throw new Error(UNSUPPORTED_REQUEST)
}
