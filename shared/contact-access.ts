export const contactKinds = ['customer', 'supplier'] as const
export type ContactKind = (typeof contactKinds)[number]

export interface ContactAccess {
  directory: boolean
  customers: boolean
  suppliers: boolean
}

/** Which contacts a user may see. The older "contacts" right stands for customers where neither newer one is given. */
export const contactAccess = (permissions: readonly string[]): ContactAccess => {
  const has = (permission: string) => permissions.includes(permission)
  const suppliers = has('suppliers')
  return {
    customers: has('customers') || (has('contacts') && !suppliers),
    suppliers,
    directory: has('customers') || suppliers || has('contacts'),
  }
}

export const hasContactKindAccess = (permissions: readonly string[], kind: ContactKind): boolean =>
  contactAccess(permissions)[kind === 'customer' ? 'customers' : 'suppliers']

/** The older "contacts" right shows contacts, but gives nothing that an editor needs. */
export const mayWriteContacts = (permissions: readonly string[]): boolean =>
  permissions.includes('customers') || permissions.includes('suppliers')
