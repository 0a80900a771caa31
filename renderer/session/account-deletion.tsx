import { lazy, Suspense } from 'react'
import type { AccountDeletionDialogProps } from './account-deletion-dialog.tsx'

const Loaded = lazy(async () => {
  const { AccountDeletionDialog } = await import('./account-deletion-dialog.tsx')
  return { default: AccountDeletionDialog }
})

/** Loaded when it is first opened: hardly anybody ever does. */
export const AccountDeletionDialog = (props: AccountDeletionDialogProps) => (
  <Suspense fallback={null}>
    <Loaded {...props} />
  </Suspense>
)
