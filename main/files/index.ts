// The files of a business: on both back ends, and between them and this computer.
export { FilesService } from './files-service.ts'
export { GivenPaths } from './given-paths.ts'
export { registerFilesIpc } from './register.ts'
