import type { Application } from '../e2e/running-application.ts'
import type { Services } from '../local-services/index.ts'
import type { LoginRequest } from '../shared/session.ts'

/**
 * Opens the workspace in a person's name, without the sign-in page: tests find its controls by accessible names, and from
 * then on the browser keeps the tree of these up to date in every frame, as it does for a screen reader.
 */
export const openWorkspace = async (
  application: Application,
  { password, workspaces }: Services,
  provider: LoginRequest['provider'],
  username: string,
): Promise<void> => {
  const request: LoginRequest = { provider, username, password }
  if (provider === 'erpnext') request.siteUrl = workspaces[0]
  await application.onScreen((orvanta, input) => orvanta.session.login(input), request)
  await application.page.reload()
  await application.page.waitForSelector('[aria-label^="Profile of"]')
}
