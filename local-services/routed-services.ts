import { afterAll } from 'vitest'
import { type Services, type ServicesOptions, startServices } from './index.ts'

/** For tests in this process: the services, found under their names until the tests of the calling file have ended. */
export const startRoutedServices = async (options?: Partial<ServicesOptions>): Promise<Services> => {
  const services = await startServices(options)
  const unroute = services.route()
  afterAll(async () => {
    unroute()
    await services.stop()
  })
  return services
}
