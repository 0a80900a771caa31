import { mayWriteContacts } from '../../shared/contact-access.ts'
import type { RendererSession } from '../../shared/session.ts'
import {
  type FilesAccess,
  releaseCapabilitiesForBackend,
  releaseContactAccess,
  releaseDashboardAccess,
  releaseExpenseAccess,
  releaseInventoryAccess,
  releaseProjectAccess,
  releasePurchaseAccess,
  releaseSalesAccess,
  releaseSettingsAccess,
  releaseWalletAccess,
  sessionHintsVynAi,
} from '../shell/index.ts'

/** What an account may open and do, worked out once for all pages. */
export const rightsOf = (session: RendererSession, files: FilesAccess) => {
  const { backend, permissions } = session
  const contacts = releaseContactAccess(session)
  const can = releaseCapabilitiesForBackend(backend)
  return {
    can,
    files,
    /** The assistant may be there for it. */
    hinted: sessionHintsVynAi(session),
    /** A Vyn Enterprise workspace can have approvals of its own. */
    approvals: backend === 'erpnext',
    dashboard: releaseDashboardAccess(session),
    sales: releaseSalesAccess(session),
    purchases: releasePurchaseAccess(session),
    expenses: releaseExpenseAccess(session),
    projects: releaseProjectAccess(session),
    wallet: releaseWalletAccess(session),
    settings: releaseSettingsAccess(session),
    inventory: releaseInventoryAccess(session),
    contacts,
    contactsCreate: can.contactsCreate && mayWriteContacts(permissions),
    contactsEdit: can.contactsEdit && mayWriteContacts(permissions),
    contactList: contacts.customers ? '/contacts/customers' : '/contacts/suppliers',
  }
}
export type Rights = ReturnType<typeof rightsOf>
