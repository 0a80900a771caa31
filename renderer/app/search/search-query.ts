/*
 * Searches the business for a text of at least two characters while the search is wanted, and
 * counts each answer as fresh for 15 seconds.
 */
import { useQuery } from '@tanstack/react-query'
import type { GlobalSearchResult } from '../../../shared/records.ts'
import { readBusiness } from '../../shell/index.ts'

export const MIN_SEARCH_LENGTH = 2

export const useGlobalSearch = (text: string, wanted: boolean) =>
  useQuery({
    queryKey: ['global-search', text],
    queryFn: async () => {
      const answer = await readBusiness('global_search', { query: text })
      // Anything but a list counts as no hits.
      return Array.isArray(answer) ? (answer as GlobalSearchResult[]) : []
    },
    enabled: wanted && text.length >= MIN_SEARCH_LENGTH,
    staleTime: 15_000,
  })
