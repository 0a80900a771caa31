import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { createRef } from 'react'
import { afterEach, expect, it } from 'vitest'
import { useAppStore } from '../../shell/index.ts'
import { vynSession } from '../../shell/sessions.fixture.ts'
import { ConversationContext } from '../engine/index.ts'
import { openPage } from '../engine/scripted-assistant.ts'
import { MentionButton } from './composer-tools.tsx'
import { MessageField } from './message-field.tsx'

afterEach(cleanup)

it('mentions the file that is clicked, and then sends with Enter', async () => {
  const item = { name: '7', fileName: 'Prices.csv', isFolder: false, folder: '', fileSize: 1, modified: null }
  const files = { list: async () => ({ items: [item] }), search: async () => ({ items: [item] }) }
  Object.assign(window, { orvanta: { files } })
  useAppStore.setState({ session: vynSession() })
  const { assistant, conversation } = await openPage()
  const field = createRef<HTMLTextAreaElement>()
  render(
    <QueryClientProvider client={new QueryClient()}>
      <ConversationContext value={conversation}>
        <MessageField field={field} />
        <MentionButton field={field} />
      </ConversationContext>
    </QueryClientProvider>,
  )
  const textarea = screen.getByRole('textbox')
  act(() => textarea.focus())
  fireEvent.change(textarea, { target: { value: 'Read' } })
  fireEvent.click(screen.getByRole('button', { name: 'Reference a file or folder' }))
  fireEvent.click(await screen.findByRole('option'))
  expect(conversation.get().draft).toBe('Read @Prices.csv ')
  expect(screen.queryByRole('listbox')).toBeNull()
  await act(async () => void fireEvent.keyDown(textarea, { key: 'Enter' }))
  expect(assistant.calls.findLast(({ name }) => name === 'send')?.input).toMatchObject({ body: 'Read @Prices.csv' })
})
