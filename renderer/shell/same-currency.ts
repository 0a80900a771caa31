import type { RendererSession } from '../../shared/session.ts'

/** Whether amounts that were entered for one company mean the same for the other. */
export const haveSameCurrency = (companies: RendererSession['companies'], one: string, other: string): boolean => {
  const currencyOf = (company: string) => companies.find(({ name }) => name === company)?.currency?.trim()
  return currencyOf(one) === currencyOf(other)
}
