import type { RendererSession } from '../../shared/session.ts'

/** Whether amounts that were entered for one company mean the same for the other. */
export const haveSameCurrency = (companies: RendererSession['companies'], one: string, other: string): boolean => {
  const currencyOf = (company: string) => companies.find(({ name }) => name === company)?.currency?.trim()
  return currencyOf(one) === currencyOf(other)
}

/** What was entered in other currencies, each with a company that has it. */
export type EnteredAside<Entered> = readonly { company: string; entered: Entered }[]

/** Puts aside what was entered for the company `before`, and takes `back` what was entered in the next one's currency. */
export const exchangeEntered = <Entered>(
  companies: RendererSession['companies'],
  aside: EnteredAside<Entered>,
  before: { company: string; entered: Entered },
  company: string,
): { back?: Entered; aside: EnteredAside<Entered> } => {
  const isBack = (one: { company: string }) => haveSameCurrency(companies, one.company, company)
  return { back: aside.find(isBack)?.entered, aside: [...aside.filter(one => !isBack(one)), before] }
}
