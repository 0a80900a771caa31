// What an account may see, whichever service it asks.

import type { Account } from '../contract.ts'

export const seesPlace = (account: Account, record: { companyId: number; locationId: number }): boolean =>
  account.companies.some(company => company.id === record.companyId) && account.locationIds.includes(record.locationId)

/** A record without a company belongs to all of them. */
export const seesCompany = (account: Account, record: { companyId: number | null }): boolean =>
  record.companyId === null || account.companies.some(company => company.id === record.companyId)

/** Some part of one of the texts, in any letter case; an empty search finds everything. */
export const found = (search: string, ...texts: (string | number)[]): boolean => {
  const wanted = search.trim().toLowerCase()
  return wanted === '' || texts.some(text => String(text).toLowerCase().includes(wanted))
}
