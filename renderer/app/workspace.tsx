import { Suspense } from 'react'
import type { RendererSession } from '../../shared/session.ts'
import { ErrorBoundary, PageLoader } from '../kit/index.ts'
import { queryClient, useFilesAccess, useLocation } from '../shell/index.ts'
import { Shell } from './frame/shell.tsx'
import { PageStack } from './page-stack.tsx'
import type { AssistantProps } from './page-table.tsx'
import { RouteRedirect, SigningOut, StateScreen } from './state-screens.tsx'
import styles from './workspace.module.css'
import { workspaceRoutes } from './workspace-routes.tsx'

/** An answer that a page can't draw would fail again. After the failure no page uses it. */
const dropUnusedAnswers = () => queryClient.removeQueries({ type: 'inactive' })

/** The page that the path names, in its frame. */
export const Workspace = ({
  session,
  assistant,
  signingOut,
  onLogout,
}: {
  session: RendererSession
  assistant: AssistantProps
  signingOut: boolean
  onLogout: () => Promise<void>
}) => {
  const { pathname: path } = useLocation()
  const filesAccess = useFilesAccess()
  const view = workspaceRoutes({ path, session, filesAccess, onLogout, assistant })
  const cover = signingOut ? <SigningOut /> : view.kind === 'redirect' && <RouteRedirect to={view.to} />

  if (view.kind === 'alone') return cover || <StateScreen>{view.page}</StateScreen>
  // The frame holds the notifications and the realtime connection, so it stays whatever covers it.
  return (
    <>
      <div className={styles.frame} inert={Boolean(cover)}>
        <Shell session={session} onLogout={onLogout}>
          <ErrorBoundary variant="page" resetKey={path} onRecover={dropUnusedAnswers}>
            <Suspense fallback={<PageLoader />}>
              {view.kind === 'page' && (
                <PageStack
                  below={view.list ?? view.page}
                  record={view.list && view.page}
                  hidden={view.list && view.fullPage}
                />
              )}
            </Suspense>
          </ErrorBoundary>
        </Shell>
      </div>
      {cover}
    </>
  )
}
