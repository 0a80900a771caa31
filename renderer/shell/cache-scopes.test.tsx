import { QueryClient, QueryObserver } from '@tanstack/react-query'
import { expect, it, onTestFinished } from 'vitest'
import { readUntold } from './cache-scopes.ts'

it('reads without a live connection what one would tell of, and no form, report or open record', () => {
  const client = new QueryClient()
  const read: string[] = []
  for (const name of ['module', 'report', 'sales-invoice-draft', 'record-detail']) {
    const queryKey = [name, 'sales', {}]
    client.setQueryData(queryKey, 1)
    const queryFn = () => read.push(name)
    onTestFinished(new QueryObserver(client, { queryKey, queryFn, refetchOnMount: false }).subscribe(() => {}))
  }
  readUntold(client)
  expect(read).toEqual(['module'])
})
