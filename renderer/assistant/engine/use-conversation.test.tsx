/*
 * Mounts a small chat page on the real shell and checks that address, remembered chat, draft and
 * shown messages stay in step. `open` puts a scripted assistant on `window`, goes to a path and
 * renders `App`; its `ChatPage` runs the conversation and leaves it in `shown`, through which the
 * tests drive it. Session, query cache and local storage are shared between tests, so each one
 * starts signed in, and cache and storage are emptied after it.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, render, screen } from '@testing-library/react'
import { StrictMode } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  chatOfPath,
  chatPath,
  emptyQueryCache,
  navigate,
  pathname,
  queryClient,
  rememberedVynAiChat,
  rememberVynAiChat,
  requestNewVynAiChat,
  requestVynAiReferences,
  showVynAiChat,
  useAppStore,
  useLocation,
} from '../../shell/index.ts'
import { vynSession } from '../../shell/sessions.fixture.ts'
import { dropAnswer, holdAnswer } from '../outside-answers.ts'
import { unsavedTexts } from '../unsaved-texts.ts'
import {
  type Conversation,
  ConversationContext,
  type ConversationPage,
  useConversationState,
  useOwnConversation,
  useRunningConversation,
  useTurn,
} from './index.ts'
import { message, ScriptedAssistant } from './scripted-assistant.ts'

const session = vynSession()
const absent = async () => undefined
const page: ConversationPage = {
  permissionMode: () => 'auto',
  // Writes memory and address together, so that the bare `/vyn-ai` later falls back to the same
  // chat. Replacing the history entry keeps Back from stepping through every chat that was
  // selected.
  onChatSelected: chatId => {
    rememberVynAiChat(session, chatId)
    navigate(chatPath(chatId), { replace: true })
  },
  showEnd: () => undefined,
  onConversationChosen: () => undefined,
  onJobStarted: () => undefined,
  focusComposer: () => undefined,
  isProject: () => false,
  expandProject: () => undefined,
  refreshProjects: () => undefined,
  stopReading: () => undefined,
  stopLiveVoice: () => undefined,
}

let shown: Conversation
/**
 * Strict mode may draw twice for one change, so compare this with an earlier reading, never with a
 * fixed number.
 */
let drawn = 0

const Transcript = () => {
  drawn++
  const messages = useConversationState(state => state.messages)
  return <p data-busy={useTurn(turn => turn.busy)}>{messages.map(({ body }) => body).join(', ')}</p>
}

const ChatPage = ({ chatId }: { chatId: number | undefined }) => {
  const conversation = useOwnConversation()
  shown = conversation
  useRunningConversation(conversation, { chatId, ...page })
  return (
    <ConversationContext value={conversation}>
      <Transcript />
    </ConversationContext>
  )
}

/**
 * Any path but `/activity` shows the chat page, so going there and back unmounts and mounts it. A
 * chat named in the path wins over the remembered one.
 */
const App = () => {
  const { pathname: path } = useLocation()
  if (path === '/activity') return null
  return <ChatPage chatId={chatOfPath(path) ?? rememberedVynAiChat(session) ?? undefined} />
}

/**
 * The bridge has to be on `window` before the render, because the page creates its conversation
 * from it on the first draw. Strict mode also makes the conversation start, stop and start again,
 * which each test thereby covers.
 */
const open = async (path: string) => {
  const assistant = new ScriptedAssistant()
  for (const id of [1, 2]) assistant.addChat(id, [message(id)])
  Object.assign(window, {
    orvanta: { vynAi: assistant.service, realtime: assistant.realtime, files: { list: absent, search: absent } },
  })
  navigate(path)
  await act(async () =>
    render(
      <StrictMode>
        <QueryClientProvider client={queryClient}>
          <App />
        </QueryClientProvider>
      </StrictMode>,
    ),
  )
  return assistant
}
/**
 * Undefined when the page isn't there, empty when it is there but shows no messages.
 */
const text = () => screen.queryByRole('paragraph')?.textContent

beforeEach(() => useAppStore.setState({ session }))
afterEach(() => {
  cleanup()
  emptyQueryCache()
  window.localStorage.clear()
})

it('keeps address, memory and shown chat together, whoever changes them', async () => {
  await open('/vyn-ai')
  expect(text()).toBe('')
  await act(() => shown.openChat(1))
  expect([pathname(), text()]).toEqual(['/vyn-ai/chats/1', 'Message 1'])
  await act(async () => navigate('/vyn-ai/chats/2'))
  expect([pathname(), text()]).toEqual(['/vyn-ai/chats/2', 'Message 2'])
  // The bare path names no chat, so the remembered chat 2 stays. Only the new chat below clears
  // the memory.
  await act(async () => navigate('/vyn-ai'))
  expect([pathname(), text()]).toEqual(['/vyn-ai', 'Message 2'])
  await act(async () => shown.startNewChat())
  expect([pathname(), text(), rememberedVynAiChat(session)]).toEqual(['/vyn-ai', '', null])
})

it('knows the day when the user comes back to a page that was left open', async () => {
  await open('/vyn-ai')
  const tomorrow = Date.now() + 24 * 3600 * 1000
  vi.spyOn(Date, 'now').mockReturnValue(tomorrow)
  // The clock has jumped by 24 hours without a timer firing; the focus event alone has to make the
  // conversation look at it.
  act(() => void window.dispatchEvent(new Event('focus')))
  expect(shown.get().now).toBe(tomorrow)
  vi.restoreAllMocks()
})

it('shows the chat that a notification names, also when a project stands in its place', async () => {
  await open('/vyn-ai/chats/1')
  // Chat 1 is already the one in the address, so no route change can help there: the request
  // itself has to close the project. Chat 2 changes the address as well.
  for (const id of [1, 2]) {
    await act(async () => shown.change({ projectPageId: 5 }))
    await act(async () => showVynAiChat(id))
    expect([pathname(), text(), shown.get().projectPageId]).toEqual([`/vyn-ai/chats/${id}`, `Message ${id}`, null])
  }
})

it('shows a chat at once when the user comes back to the page, and nothing of it to another account', async () => {
  const assistant = await open('/vyn-ai/chats/1')
  await act(async () => navigate('/activity'))
  expect(assistant.listening).toBe(0)
  // From here on the service never answers, so the text below can only come from the cached
  // transcript.
  assistant.delay = () => new Promise(() => undefined)
  await act(async () => navigate('/vyn-ai/chats/1'))
  expect(text()).toBe('Message 1')
  await act(async () => useAppStore.setState({ session: vynSession({ user: { ...session.user, id: 'bea' } }) }))
  await act(async () => navigate('/activity'))
  emptyQueryCache()
  await act(async () => navigate('/vyn-ai/chats/1'))
  expect(text()).toBe('')
})

it('keeps what was being written as the session ended for the next sign-in of its account', async () => {
  await open('/vyn-ai/chats/1')
  await act(async () => shown.change({ draft: 'A long mess' }))
  // The session has to end before the page goes: the page's cleanup holds the whole draft only
  // when it finds no session.
  await act(async () => useAppStore.setState({ session: null }))
  await act(async () => navigate('/activity'))
  // Asks as the given account. The other account goes first, which also shows that its vain
  // attempt doesn't use the text up.
  const keptFor = (next: typeof session) => {
    useAppStore.setState({ session: next })
    return unsavedTexts('message').take(1)
  }
  expect(keptFor(vynSession({ user: { ...session.user, id: 'bea' } }))).toBeUndefined()
  expect(keptFor(session)).toMatchObject({ draft: 'A long mess' })
})

it('gives an answer back that has arrived after all, unless the user has changed it', async () => {
  await open('/vyn-ai/chats/1')
  await act(async () => holdAnswer(1, 'Riverside'))
  expect(shown.get()).toMatchObject({ draft: 'Riverside', error: expect.stringContaining('could not be sent') })
  // Nothing is held for chat 2, so the same words don't count there.
  expect(dropAnswer(2, 'Riverside')).toBe(false)
  await act(async () => expect(dropAnswer(1, 'Riverside')).toBe(true))
  expect(shown.get()).toMatchObject({ draft: '', error: '' })

  await act(async () => holdAnswer(1, 'Riverside'))
  // The draft no longer equals the held answer, so dropping it must leave the user's words alone.
  await act(async () => shown.change({ draft: 'Riverside, please' }))
  expect(dropAnswer(1, 'Riverside')).toBe(false)
  expect(shown.get().draft).toBe('Riverside, please')
})

it('begins with the new chat that was asked for elsewhere', async () => {
  // Without the request below, `/vyn-ai` would open this remembered chat.
  rememberVynAiChat(session, 1)
  requestNewVynAiChat()
  await open('/vyn-ai')
  expect([text(), shown.get().chatId]).toEqual(['', null])
})

it('puts the files that another page has handed over into the chat that it opens with', async () => {
  // Opening chat 1 empties the composer, so the reference survives only if it is handed over after
  // that.
  rememberVynAiChat(session, 1)
  requestVynAiReferences([{ kind: 'file', source: 'vyn_pos', id: '5', path: 'a.pdf', name: 'a.pdf' }])
  await open('/vyn-ai')
  expect(shown.get()).toMatchObject({ chatId: 1, draft: '@a.pdf ', references: [{ id: '5' }] })
})

it('redraws for nothing but what is selected', async () => {
  const assistant = await open('/vyn-ai/chats/1')
  // Makes the turn busy beforehand. The later progress then changes the activity but neither
  // `busy` nor the messages, which are all that `Transcript` selects.
  await act(async () => void assistant.happen(1, 'claimed'))
  const before = drawn
  await act(async () => {
    shown.change({ draft: 'Typing' })
    assistant.happen(1, 'progress', { activity: 'Reading' })
  })
  expect(drawn).toBe(before)
})
