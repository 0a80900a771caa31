import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { ConversationContext } from '../engine/index.ts'
import { openPage } from '../engine/scripted-assistant.ts'
import { draftMentionsEmail, EmailHint } from './email-hint.tsx'

afterEach(cleanup)

it.each([
  ['check my inbox', true],
  ['Reply  to the supplier', true],
  ['Two E-Mails', true],
  ['mails', false],
  ['resend it', false],
])('takes %j for a word about mail: %s', (draft, expected) => expect(draftMentionsEmail(draft)).toBe(expected))

it.each([
  [[{ provider: 'google' }], [], 'Connect your Gmail account to let Vyn read your inbox'],
  [[{ provider: 'microsoft' }], [], 'Connect an email account to let Vyn read your inbox'],
  [[{ provider: 'google' }], [{ provider: 'google', status: 'active' }], null],
  [[], [], null],
])('offers %j beside %j with %j', async (offered, connections, hint) => {
  const providers = offered.map(one => ({ ...one, category: 'email', available: true }))
  const answer = Promise.resolve({ providers, connections })
  const realtime = { onVynAiConnectionEvent: () => () => undefined }
  Object.assign(window, { orvanta: { vynAi: { connections: () => answer }, realtime } })
  const { conversation } = await openPage()
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ConversationContext value={conversation}>
        <EmailHint />
      </ConversationContext>
    </QueryClientProvider>,
  )
  await act(() => answer)
  expect(screen.queryByRole('status')).toBeNull()
  act(() => conversation.change({ draft: 'Any new mail?' }))
  if (hint === null) {
    expect(screen.queryByRole('status')).toBeNull()
    return
  }
  expect((await screen.findByRole('status')).textContent).toContain(hint)
  act(() => screen.getByRole('button', { name: 'Dismiss email hint' }).click())
  expect(screen.queryByRole('status')).toBeNull()
})
