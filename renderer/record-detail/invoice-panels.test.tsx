/*
 * Follows one half-written e-mail through the life of its invoice. The bridge is scripted to
 * deliver the record, then to fail, then to deliver it again, and at last to deliver it without
 * the right to print. The text has to outlive the first three steps and go with the fourth.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { scriptBridge } from '../shell/bridge.fixture.ts'
import { useAppStore } from '../shell/index.ts'
import { emptyQueryCache } from '../shell/query-client.ts'
import { erpnextSession } from '../shell/sessions.fixture.ts'
import { ReadOnlyRecordDetail } from './record-detail.tsx'

afterEach(cleanup)

it('keeps an e-mail through a renewed session without a network, but not when printing is withdrawn', async () => {
  const { bridge } = scriptBridge()
  // The answers differ in `canPrint` alone, so that nothing else can explain why the panels go.
  const record = (canPrint: boolean) => ({
    ...{ id: 'SINV-7', domain: 'sales', doctype: 'Sales Invoice', title: 'Delmar', status: 'Paid', docstatus: 1 },
    ...{ currency: 'AED', fields: [], lineItems: [], actions: { canPrint } },
  })
  const format = { key: 'letter', label: 'Letterhead', statementAvailable: false }
  const preview = { previewId: 'p', filename: 'SINV-7.pdf', formatKey: 'letter', receiptId: 'r' }
  Object.assign(bridge, {
    documents: {
      pdfOptions: async () => ({ available: true, defaultFormat: 'letter', formats: [format] }),
      previewPdf: async () => preview,
    },
    communications: { accountsWithStatus: async () => ({ accounts: [], native: null }) },
  })
  bridge.api.mockResolvedValue(record(true))
  act(() => useAppStore.getState().setSession(erpnextSession()))
  // Without retries a failed read shows its error at once.
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  render(
    <QueryClientProvider client={client}>
      <ReadOnlyRecordDetail domain="sales" id="SINV-7" fullPage onClose={() => {}} />
    </QueryClientProvider>,
  )
  fireEvent.click(await screen.findByRole('button', { name: 'Preview PDF' }))
  const draft = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Draft email' })
  await waitFor(() => expect(draft().disabled).toBe(false))
  fireEvent.click(draft())
  fireEvent.change(screen.getByLabelText('Message'), { target: { value: 'Dear Ada' } })

  // From here on the record cannot be read. Emptying the cache takes away the old answer too, so
  // the panels have only what they hold themselves.
  bridge.api.mockRejectedValue(new Error('fetch failed'))
  act(() => {
    emptyQueryCache(client)
    useAppStore.getState().setSession(erpnextSession())
  })
  await screen.findByText('fetch failed')
  // Kept, but not to be edited while the record is unknown.
  expect(screen.getByDisplayValue<HTMLTextAreaElement>('Dear Ada').disabled).toBe(true)

  bridge.api.mockResolvedValue(record(true))
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }))
  await waitFor(() => expect(screen.getByDisplayValue<HTMLTextAreaElement>('Dear Ada').disabled).toBe(false))

  // An answer that forbids printing counts as knowledge, unlike the failed read above: now the
  // panels must go.
  bridge.api.mockResolvedValue(record(false))
  await act(() => client.invalidateQueries())
  await waitFor(() => expect(screen.queryByRole('region', { name: 'Invoice PDF' })).toBeNull())
  expect(screen.queryByDisplayValue('Dear Ada')).toBeNull()
})
