export { UpdateService } from './update-service.ts'
