import { useAppStore } from '../../shell/index.ts'

/** What the assistant calls the business that it works for. */
export const useBusinessName = (): string =>
  useAppStore(({ session }) => session?.companies[0]?.name || 'your business')

/** Empty when the account has no name. */
export const useFirstName = (): string =>
  useAppStore(({ session }) => session?.user.fullName.trim().split(/\s+/)[0] ?? '')
