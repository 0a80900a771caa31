// What tests of the running application begin with.
//
//   const application = await launch()
//   await application.page.locator('::-p-text(Sign in)').click()
//
// With the back-end services: `launch({ services: await serve() })`.
//
// Called in a test, the application ends with it; called in beforeAll, it ends with the file. Whatever outlives it
// fails the test. A failed test leaves its log, a picture and the requests to the services in test-results/.

import { afterAll, afterEach, onTestFinished, TestRunner } from 'vitest'
import { type Services, type ServicesOptions, startServices } from '../local-services/index.ts'
import { Application, type LaunchOptions } from './running-application.ts'
import { signedInAs, signIn } from './sign-in-page.ts'

export { Application, until } from './running-application.ts'

const running = new Set<Application>()
const serving: Services[] = []

/** Starts the back-end services, which stay until the file's last application has ended. */
export const serve = async (options?: Partial<ServicesOptions>): Promise<Services> => {
  const services = await startServices(options)
  serving.push(services)
  return services
}

const close = async (application: Application): Promise<void> => {
  running.delete(application)
  await application.close()
}

/** Starts the application with a fresh user-data folder. */
export const launch = async (options: LaunchOptions = {}): Promise<Application> => {
  const application = new Application(options)
  running.add(application)
  if (TestRunner.getCurrentTest()) onTestFinished(() => close(application))
  await application.start()
  return application
}

/** The same with one of the services' people signed in: at Vyn POS, or in a workspace. */
export const launchSignedIn = async (
  services: Services,
  {
    fullName = 'Mara Lindqvist',
    workspace,
    ...options
  }: { fullName?: string; workspace?: string } & Omit<LaunchOptions, 'services'> = {},
): Promise<Application> => {
  const application = await launch({ services, ...options })
  const username = fullName.split(' ')[0]?.toLowerCase() ?? ''
  await signIn(application, { username, password: services.password, workspace })
  await signedInAs(application, fullName)
  return application
}

afterEach(async ({ task }) => {
  if (task.result?.state !== 'fail') return
  for (const application of running) {
    const folder = await application.keepTraces(task.name)
    const [failure] = task.result.errors ?? []
    if (failure) failure.message += `\nThe log, a picture and the requests lie in ${folder}`
  }
})

afterAll(async () => {
  for (const application of running) await close(application)
  for (const services of serving.splice(0)) await services.stop()
})
