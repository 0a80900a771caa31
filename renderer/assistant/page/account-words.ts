import { useAppStore } from '../../shell/index.ts'

/** What the assistant calls the business that it works for: the chosen company, else the first. */
export const useBusinessName = (): string =>
  useAppStore(({ session, filters }) => {
    const companies = session?.companies ?? []
    return (companies.find(({ name }) => name === filters.company) ?? companies[0])?.name || 'your business'
  })

/** Empty when the account has no name. */
export const useFirstName = (): string =>
  useAppStore(({ session }) => session?.user.fullName.trim().split(/\s+/)[0] ?? '')
