import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { createRef } from 'react'
import { afterEach, expect, it } from 'vitest'
import { useAppStore } from '../../shell/index.ts'
import { erpnextSession, vynSession } from '../../shell/sessions.fixture.ts'
import { ConversationContext } from '../engine/index.ts'
import { openPage } from '../engine/scripted-assistant.ts'
import { MentionButton } from './composer-tools.tsx'
import { MessageField } from './message-field.tsx'

afterEach(cleanup)

const show = async () => {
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
  return { assistant, conversation, textarea: screen.getByRole<HTMLTextAreaElement>('textbox') }
}

it('mentions the file that is clicked, and then sends with Enter', async () => {
  const item = { name: '7', fileName: 'Prices.csv', isFolder: false, folder: '', fileSize: 1, modified: null }
  const files = { list: async () => ({ items: [item] }), search: async () => ({ items: [item] }) }
  Object.assign(window, { orvanta: { files } })
  useAppStore.setState({ session: vynSession() })
  const { assistant, conversation, textarea } = await show()
  act(() => textarea.focus())
  fireEvent.change(textarea, { target: { value: 'Read' } })
  fireEvent.click(screen.getByRole('button', { name: 'Reference a file or folder' }))
  fireEvent.click(await screen.findByRole('option'))
  expect(conversation.get().draft).toBe('Read @Prices.csv ')
  expect(screen.queryByRole('listbox')).toBeNull()
  await act(async () => void fireEvent.keyDown(textarea, { key: 'Enter' }))
  expect(assistant.calls.findLast(({ name }) => name === 'send')?.input).toMatchObject({ body: 'Read @Prices.csv' })
})

it('says so when the end of a pasted text has no room', async () => {
  Object.assign(window, { orvanta: {} })
  const { conversation, textarea } = await show()
  fireEvent.change(textarea, { target: { value: 'Read this: ' } })
  const paste = (length: number) =>
    fireEvent.paste(textarea, { clipboardData: { getData: () => `${'x'.repeat(length - 2)}\r\n` } })
  paste(7_990)
  expect(conversation.get().error).toBe('')
  paste(7_991)
  expect(conversation.get().error).toMatch('The end of the pasted text was left out.')
})

it('names the company that the assistant works for, whichever the other pages show', async () => {
  Object.assign(window, { orvanta: {} })
  useAppStore.setState(({ filters }) => ({ session: erpnextSession(), filters: { ...filters, company: 'South Wind' } }))
  const { textarea } = await show()
  expect(textarea.placeholder).toBe('Ask about North Wind…')
})
