/*
 * Creates the state objects of the assistant's page and joins them: the conversation comes first,
 * and the library, the voices, the control and the project page are built on it. Components below
 * read these objects from contexts or receive them as props. Either a project page or the
 * conversation column fills the middle, with the rail, the tasks and the dialogs around it.
 * Handlers that cross these areas, such as opening a project, live here because they must stop
 * sound, change the conversation and uncover the page together.
 */
import { useRef, useState } from 'react'
import type { VynAiDocumentTarget } from '../../shared/assistant/index.ts'
import { classes } from '../kit/index.ts'
import { useLiveVoice } from '../voice/index.ts'
import styles from './chat-page.module.css'
import { effectivePermissionMode } from './choices/permission-modes.ts'
import { Composer } from './composer/composer.tsx'
import { ControlConsent, ControlContext, useOwnControl } from './control/use-control.tsx'
import { VynAiDocumentReview } from './document-work/document-review.tsx'
import {
  ConversationContext,
  useConversationState,
  useOwnConversation,
  useRunningConversation,
} from './engine/index.ts'
import { LibraryContext, useOwnLibrary } from './library/use-library.ts'
import { ChatHeader, RailToggle } from './page/chat-header.tsx'
import { type PageDialog, PageDialogs } from './page/page-dialogs.tsx'
import { useEscape, useRail } from './page/rail-place.ts'
import { VynAiProjectPage } from './project/project-page.tsx'
import { useProjectPage } from './project/use-project-page.ts'
import { VynAiRail } from './rail/rail.tsx'
import { useOwnVoice, VoiceContext } from './reading/use-page-voice.ts'
import { LiveVoiceContext, TalkingOnShortcut, useOwnLiveVoice } from './talking/use-talking.ts'
import { VynAiTasksPanel } from './tasks/tasks-panel.tsx'
import { useTasks } from './tasks/tasks-place.ts'
import { Transcript } from './transcript/transcript.tsx'
import { useTranscriptEnd } from './transcript/transcript-end.ts'

/** The assistant's page: one conversation, and around it all that the assistant offers. */
export const VynAiPage = ({
  initialChatId,
  onChatSelected,
  documentReview,
  onCloseDocumentReview,
}: {
  /** The chat that the page's address names. */
  initialChatId?: number
  /** Null for a new chat. */
  onChatSelected: (chatId: number | null) => void
  /** Documents that a notification has led to. They are shown in their chat. */
  documentReview?: VynAiDocumentTarget
  onCloseDocumentReview: () => void
}) => {
  // The order of these hooks follows their dependencies: the library and the page's voice need the
  // conversation, and the live voice needs both the conversation and the page's voice.
  const conversation = useOwnConversation()
  const library = useOwnLibrary(conversation)
  const pageVoice = useOwnVoice(conversation)
  const end = useTranscriptEnd()
  // Filled by the composer, and null while a project page is shown, since the composer is not
  // rendered then.
  const field = useRef<HTMLTextAreaElement>(null)
  const live = useOwnLiveVoice(conversation, pageVoice)
  // Selects `active` alone from the live voice; Escape, the rail and the tasks all depend on this
  // one flag.
  const isTalking = useLiveVoice(live, ({ active }) => active)
  useEscape(isTalking, live.stop)
  const rail = useRail({ keepsOpen: isTalking })
  const tasks = useTasks({ keepsOpen: isTalking })
  const control = useOwnControl(conversation)
  const [dialog, setDialog] = useState<PageDialog | null>(null)
  const project = useProjectPage(conversation, library)

  // With the composer absent, the wish to focus is stored as a caret position at the end of the
  // draft: a draft of "Hello" gives pendingCaret 5.
  const focusComposer = () => {
    if (field.current) field.current.focus()
    // A project stands in the composer's place: the composer takes the focus as soon as it is back.
    else conversation.change({ pendingCaret: conversation.get().draft.length })
  }
  // Covers reading aloud and the voice note, but not the live conversation, which has its own
  // stop. Whoever needs complete silence must call both, as openProject does.
  const silence = () => {
    pageVoice.readAloud.stop()
    pageVoice.voice.stopNote()
  }
  const openProject = (projectId: number) => {
    // The conversation by voice and what is read aloud would go on behind the project.
    live.stop()
    silence()
    // Setting the project also clears the error left by the conversation. The files are requested
    // without waiting, so opening does not depend on how long they take.
    conversation.change({ projectPageId: projectId, error: '' })
    library.expandProject(projectId)
    void library.loadProjectFiles(projectId)
    rail.uncover()
  }

  useRunningConversation(conversation, {
    chatId: initialChatId,
    onChatSelected,
    showEnd: end.showEnd,
    focusComposer,
    // Reads the conversation when called instead of capturing a value at render time, so the mode
    // fits the state at that moment. isProject below looks up the library in the same way.
    permissionMode: () => effectivePermissionMode(conversation.get()),
    onConversationChosen: () => {
      // In the condition below, rail.uncover() has to stay on the left of the `||`: it does work
      // besides returning a value, and with the operands swapped a new chat would skip it.
      const isNew = conversation.get().chatId === null
      // What had the focus may be gone, and in a new chat the first thing to do is to write.
      if (rail.uncover() || isNew) focusComposer()
    },
    onJobStarted: tasks.tellStarted,
    isProject: projectId => library.get().projects.some(({ id }) => id === projectId),
    expandProject: library.expandProject,
    refreshProjects: () => void library.refreshProjects(),
    stopReading: silence,
    stopLiveVoice: live.stop,
  })

  // The conversation and library contexts enclose everything, while control, live voice and page
  // voice reach the conversation column only. That is why the shortcut and the consent, which
  // stand outside it, get their objects as props and stay mounted while a project is shown. The
  // composer lies within the live voice context but outside the page voice context, so moving
  // components between these levels changes what they can read.
  return (
    <ConversationContext value={conversation}>
      <TalkingOnShortcut live={live} />
      <LibraryContext value={library}>
        <div className={styles.page}>
          <VynAiRail
            open={rail.open}
            onClose={rail.close}
            onNewProject={() => setDialog({ kind: 'new-project' })}
            onOpenProject={openProject}
            onDeleteChat={chat => setDialog({ kind: 'delete-chat', chat })}
          />
          {rail.open && (
            <button
              type="button"
              tabIndex={-1}
              aria-label="Dismiss chat history"
              className={styles.backdrop}
              onClick={rail.close}
            />
          )}
          {project ? (
            <VynAiProjectPage
              project={project}
              historyToggle={<RailToggle rail={rail} />}
              onDelete={() => setDialog({ kind: 'delete-project', project })}
            />
          ) : (
            <section aria-label="Conversation" className={styles.column}>
              <ControlContext value={control}>
                <LiveVoiceContext value={live}>
                  <VoiceContext value={pageVoice}>
                    <ChatHeader rail={rail} tasks={tasks} onOpenProject={openProject} />
                    <Transcript end={end} onOpenTasks={tasks.show} />
                  </VoiceContext>
                  <RequestedReview target={documentReview} onClose={onCloseDocumentReview} />
                  <Composer field={field} />
                </LiveVoiceContext>
              </ControlContext>
            </section>
          )}
          {tasks.open && (
            <button
              type="button"
              tabIndex={-1}
              aria-label="Dismiss tasks"
              className={classes(styles.backdrop, styles.besideTasks)}
              onClick={tasks.close}
            />
          )}
          <VynAiTasksPanel tasks={tasks} />
        </div>
        <ControlConsent control={control} />
        <PageDialogs dialog={dialog} onClose={() => setDialog(null)} onOpenProject={openProject} />
      </LibraryContext>
    </ConversationContext>
  )
}

const RequestedReview = ({ target, onClose }: { target: VynAiDocumentTarget | undefined; onClose: () => void }) => {
  // True just while the open chat is the target's: a target in chat 7 stays hidden while chat 9 is
  // open and appears once 7 is chosen. A new chat has a null id and matches no target.
  const isHere = useConversationState(({ chatId }) => chatId !== null && chatId === target?.chatId)
  if (!target || !isHere) return null
  // The key joins chat and iteration, so another target mounts a new review instead of reusing the
  // state of the one before.
  return <VynAiDocumentReview key={`${target.chatId} ${target.iterationId}`} target={target} onClose={onClose} />
}
