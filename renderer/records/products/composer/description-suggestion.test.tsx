/*
 * Drives the suggestion panel with a scripted assistant: one request for a double click, a
 * suggestion that goes stale and recovers, the messages on failure, and the cases in which nothing
 * shows. `start` renders the panel and returns `show`, which draws it again with other props in
 * the same tree, so its state and the query cache carry on.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { scriptBridge } from '../../../shell/bridge.fixture.ts'
import { emptyQueryCache, useAppStore } from '../../../shell/index.ts'
import { erpnextSession } from '../../../shell/sessions.fixture.ts'
import { DescriptionSuggestion } from './description-suggestion.tsx'

const options = vi.fn<() => Promise<unknown>>()
const suggest = vi.fn<(facts: unknown) => Promise<unknown>>()
const apply = vi.fn<(description: string) => void>()

beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  // Drops the scripted answers as well as the noted calls, so the defaults have to be set after
  // it.
  for (const each of [options, suggest, apply]) each.mockReset()
  options.mockResolvedValue({ available: true, max_length: 2000 })
  // The spaces around the text check the trimming: the tests expect "Keeps warm." without them.
  suggest.mockResolvedValue({ description: ' Keeps warm. ' })
  const { bridge } = scriptBridge()
  Object.assign(bridge.vynAi, { productDescriptionOptions: options, suggestProductDescription: suggest })
})
afterEach(cleanup)

const start = (session = erpnextSession()) => {
  // Set before the first render, so the panel starts with this session.
  act(() => useAppStore.getState().setSession(session))
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  // Makes a new `facts` object on each call, so the panel has to compare by content for an
  // unchanged name to count as the same.
  const panel = (name: string, writable = true) => (
    <QueryClientProvider client={client}>
      <DescriptionSuggestion writable={writable} facts={{ name, sku: 'M-1', description: '' }} onApply={apply} />
    </QueryClientProvider>
  )
  const { rerender } = render(panel(' Mug '))
  return { show: (name: string, writable?: boolean) => rerender(panel(name, writable)), client }
}
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })

it('asks once for what is shown, and is taken over only while that still holds', async () => {
  const { show, client } = start()
  const ask = await button('Suggest description')
  // Both clicks fall into one `act`, before the running state is drawn, so a disabled button can't
  // be what stops the second.
  act(() => {
    ask.click()
    ask.click()
  })
  await screen.findByText('Keeps warm.')
  expect(suggest.mock.calls).toEqual([[{ name: 'Mug', sku: 'M-1', description: '' }]])

  // A renewed session reads everything anew.
  options.mockReturnValue(new Promise(() => undefined))
  // The new read of the options never answers, so the panel can stay only by what it kept from the
  // first one.
  await act(async () => emptyQueryCache(client))
  screen.getByText('Keeps warm.')

  // Another name makes the suggestion stale: it can still be read, but not applied.
  show('Cup')
  expect((await button('Apply suggestion')).disabled).toBe(true)
  screen.getByText('Product details changed. Generate a new suggestion to use the current details.')
  // A save runs: it is put away, and comes back when the save fails.
  show(' Mug ', false)
  expect(screen.queryByRole('button')).toBeNull()
  // The same facts as at the request, so the suggestion may be applied again.
  show(' Mug ')
  fireEvent.click(await button('Apply suggestion'))
  expect(apply.mock.calls).toEqual([['Keeps warm.']])
  expect(screen.queryByText('Keeps warm.')).toBeNull()
})

it('says why there is none', async () => {
  // The second answer is blank once trimmed, which counts as invalid.
  suggest.mockRejectedValueOnce(new Error('Vyn AI is busy right now.')).mockResolvedValueOnce({ description: ' ' })
  const { show } = start()
  for (const sentence of ['Vyn AI is busy right now.', 'Vyn AI returned an invalid description. Try again.']) {
    fireEvent.click(await button('Suggest description'))
    expect((await screen.findByRole('alert')).textContent).toBe(sentence)
  }
  show(' ')
  expect((await button('Suggest description')).disabled).toBe(true)
})

// Each case breaks one condition: the service is unavailable, or its length limit differs from the
// one the panel works with.
it.each([[{ available: false, max_length: 2000 }], [{ available: true, max_length: 4000 }]])(
  'stays away when the service answers %j',
  async answer => {
    options.mockResolvedValue(answer)
    start()
    await waitFor(() => expect(options).toHaveBeenCalled())
    // Lets the answer be drawn first. Before it arrives there is no button either, so the check
    // would pass too early.
    await act(async () => {})
    expect(screen.queryByRole('button')).toBeNull()
  },
)

it('asks nothing without an assistant', async () => {
  start(erpnextSession({ vynAiAvailable: undefined }))
  // Gives a query time to start, so that its absence means something.
  await act(async () => {})
  expect(options).not.toHaveBeenCalled()
})
