/*
 * Checks that ControlQuestion shows a request already waiting when it mounts, and that newer word
 * from the bridge outranks it. The scripted bridge answers `status` with the same request at both
 * mounts.
 */
import { act, cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import type { ConsentRequest } from '../../shared/computer-control/records.ts'
import { scriptBridge } from '../shell/bridge.fixture.ts'
import { ControlQuestion } from './control-question.tsx'

const question: ConsentRequest = {
  id: 'one',
  chat_id: 1,
  action_id: 2,
  tool: 'desktop_read',
  kind: 'observe',
  app: 'Firefox',
  summary: 'Find the form',
  detail: null,
  grantable: true,
  requested_at: '',
}

afterEach(cleanup)

it('asks what was asked before the page came, unless it is answered by now', async () => {
  const { bridge } = scriptBridge()
  let hear: (asked: ConsentRequest | null) => void = () => undefined
  const computerControl = {
    onConsentRequested: (listener: typeof hear) => {
      hear = listener
      return () => undefined
    },
    status: async () => ({ session: null, consent: question }),
  }
  Object.assign(bridge, { computerControl })
  const { unmount } = render(<ControlQuestion />)
  expect((await screen.findByRole('alertdialog')).textContent).toContain('Find the form')
  unmount()

  render(<ControlQuestion />)
  // Runs before the promise of `status` has settled, so null is told first. The waiting request
  // that arrives afterwards must then be ignored, and no dialog appears.
  await act(async () => hear(null))
  expect(screen.queryByRole('alertdialog')).toBeNull()
})
