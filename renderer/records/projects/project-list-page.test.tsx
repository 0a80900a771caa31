/*
 * Renders the project list over a scripted bridge and checks the text of its rows and where a
 * click leads.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { pathname } from '../../shell/index.ts'
import { ProjectListPage } from './project-list-page.tsx'

// Unmounts the page, so that its rows don't remain for a later test.
afterEach(cleanup)

it('lists projects, also those of which little is known', async () => {
  // Each record lacks what the other has, to bring out the fallbacks.
  const records = [
    {
      id: 'P/1',
      title: 'Refit',
      subtitle: 'ada',
      status: '',
      metadata: { company: 'North Wind', percentComplete: 12.5 },
    },
    { id: 'P2', title: 'Move', subtitle: '', status: 'Open', date: '2026-03-09', metadata: { priority: 'High' } },
  ]
  // Must come before rendering, which starts the request.
  scriptBridge().bridge.api.mockResolvedValue({ records, total: 2, page: 1, pageSize: 20 })
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ProjectListPage />
    </QueryClientProvider>,
  )
  const rows = await screen.findAllByRole('row', { name: /^View project/ })
  // 12.5 rounds to 13%, and a missing progress reads 0%.
  expect(rows.map(row => row.textContent)).toEqual([
    'RefitP/1 · adaActiveProject progress 13%No due dateNo priority',
    'MoveP2 · projectOpenProject progress 0%2026-03-09High priority',
  ])
  fireEvent.click(rows[0] as HTMLElement)
  // The slash in the id is escaped, or it would split the path.
  expect(pathname()).toBe('/projects/P%2F1')
})
