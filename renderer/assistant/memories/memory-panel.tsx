/*
 * Draws the dialog in which the user reads, searches and deletes memories and sets two memory
 * preferences. The panel creates one store per service and account, starts it in an effect and
 * reads its state through a subscription; the parts below receive that store and state as props
 * and call the store's methods. While `deletion` is null the list is shown; otherwise a
 * confirmation takes its place, and the deletion runs from there. `busy` locks the controls during
 * a change, `loading` those that depend on the page being read.
 */
import { Search, Trash2 } from 'lucide-react'
import { useEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import type { VynAiMemory } from '../../../shared/assistant/index.ts'
import { Button, CheckBox, Dialog, IconButton, Notice, RetryButton, Spinner, TextField } from '../../kit/index.ts'
import { useAppStore, vynAiAccountScope } from '../../shell/index.ts'
import styles from './memories.module.css'
import { ALL, createMemories, isUnread, type Memories, type MemoriesState, type MemoryService } from './memories.ts'

const LONGEST_SEARCH = 200

/** All that the assistant remembers of the user and the business: to be read, searched and deleted. */
export const VynAiMemoryPanel = ({ service, onClose }: { service: MemoryService; onClose: () => void }) => {
  // The scope isn't used as a value below. A change of it makes `useMemo` build a fresh store, so
  // the search, page and pending deletion of the earlier account are gone.
  const account = useAppStore(({ session }) => session && vynAiAccountScope(session))
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account begins anew
  const memories = useMemo(() => createMemories(service), [service, account])
  // `start` begins the reads and returns its own stop function, which React runs as the cleanup on
  // unmount or before another store starts. Without it, late answers would still change the
  // abandoned store.
  useEffect(() => memories.start(), [memories])
  const state = useSyncExternalStore(memories.subscribe, memories.get)
  const field = useRef<HTMLInputElement>(null)
  const { search, preferences, busy, deletion, error, announcement } = state
  // Cancelling removes the question together with the pressed button, so the focus is put back on
  // the search field.
  const keep = () => {
    memories.askToDelete(null)
    field.current?.focus()
  }
  // Retrying clears the error, and with it the notice that holds the pressed button; the focus
  // goes to the field, which stays mounted.
  const readAgain = () => {
    memories.readAgain()
    field.current?.focus()
  }
  return (
    <Dialog
      open
      title="Memories"
      closeLabel="Close memories"
      width={560}
      busy={busy}
      initialFocus={field}
      onClose={onClose}
      footer={<Pages memories={memories} state={state} />}
    >
      <div className={styles.content}>
        <p className={styles.about}>
          Useful preferences and business knowledge Vyn AI can use in future conversations.
        </p>
        {preferences && (
          <div className={styles.preferences}>
            <CheckBox
              checked={preferences.automatic_creation}
              disabled={busy}
              onChange={automatic_creation => void memories.savePreference({ automatic_creation })}
            >
              Remember useful details automatically
            </CheckBox>
            <CheckBox
              checked={preferences.memory_use}
              disabled={busy}
              onChange={memory_use => void memories.savePreference({ memory_use })}
            >
              Use saved memories
              <small>Pause anytime without deleting them</small>
            </CheckBox>
          </div>
        )}
        <TextField
          ref={field}
          type="search"
          label="Search memories"
          quietLabel
          icon={Search}
          placeholder="Search memories"
          maxLength={LONGEST_SEARCH}
          autoComplete="off"
          disabled={busy}
          value={search}
          onChange={event => memories.search(event.target.value)}
        />
        {error && (
          <Notice tone="danger" action={isUnread(error) && <RetryButton retry={readAgain} />}>
            {error}
          </Notice>
        )}
        {announcement && (
          <p role="status" className={styles.about}>
            {announcement}
          </p>
        )}
        {deletion === null ? (
          <StoredMemories memories={memories} state={state} />
        ) : (
          <Question isForAll={deletion === ALL} busy={busy} onCancel={keep} onDelete={() => void memories.remove()} />
        )}
      </div>
    </Dialog>
  )
}

/** Stands in place of the list. */
const Question = ({
  isForAll,
  busy,
  onCancel,
  onDelete,
}: {
  isForAll: boolean
  /**
   * Cancel is disabled once the request is out. From then on the store clears `deletion` on
   * success and keeps it on failure, so the question stays for another try.
   */
  busy: boolean
  onCancel: () => void
  onDelete: () => void
}) => (
  <div role="alertdialog" aria-label={isForAll ? 'Delete all memories' : 'Delete memory'} className={styles.question}>
    <p>
      {isForAll ? 'Delete every stored memory for your account in this business?' : 'Delete this memory?'} Deleted
      memories will no longer be used in future replies.
    </p>
    <Button autoFocus disabled={busy} onClick={onCancel}>
      Cancel
    </Button>
    <Button variant="danger" loading={busy} onClick={onDelete}>
      {busy ? 'Deleting…' : 'Delete'}
    </Button>
  </div>
)

interface Shown {
  memories: Memories
  state: MemoriesState
}

/**
 * The earlier page stays listed beneath the spinner while another is read, with its delete buttons
 * disabled. An empty page gets its text once loading is over; a `page` still null after a failed
 * read gets none, as the notice above tells of it.
 */
const StoredMemories = ({ memories, state: { page, loading, busy, search } }: Shown) => (
  <>
    {loading && (
      <p role="status" className={styles.loading}>
        <Spinner />
        Loading memories…
      </p>
    )}
    {page && page.memories.length > 0 && (
      <ul aria-label="Stored memories" className={styles.list}>
        {page.memories.map(memory => (
          <Memory
            key={memory.id}
            memory={memory}
            disabled={busy || loading}
            onDelete={() => memories.askToDelete(memory.id)}
          />
        ))}
      </ul>
    )}
    {!loading && page?.memories.length === 0 && (
      <p className={styles.about}>{search ? 'No memories match this search.' : 'No stored memories yet.'}</p>
    )}
  </>
)

/**
 * Without `deletable` a memory gets no button. The label quotes the first 60 characters of the
 * text, which helps assistive technology tell the buttons of a list apart.
 */
const Memory = ({
  memory: { scope, category, text, deletable },
  disabled,
  onDelete,
}: {
  memory: VynAiMemory
  disabled: boolean
  onDelete: () => void
}) => (
  <li>
    <small>
      {[scope === 'business' ? 'Business knowledge' : 'Personal preference', category].filter(Boolean).join(' · ')}
    </small>
    <p>{text}</p>
    {deletable && (
      <IconButton
        label={`Delete memory: ${text.slice(0, 60)}`}
        tooltip="Delete memory"
        icon={Trash2}
        disabled={disabled}
        onClick={onDelete}
      />
    )}
  </li>
)

/**
 * Paging goes forward by the cursor of the page at hand, or back to the start in one step; earlier
 * cursors aren't kept. `cursor` is null on the first page, which hides the way back.
 */
const Pages = ({ memories, state: { cursor, page, busy, loading, deletion } }: Shown) => {
  // Undefined before a page has been read, null when no page follows; either hides the button.
  const next = page?.next_cursor
  return (
    <div className={styles.pages}>
      {cursor && (
        <Button disabled={busy || loading} onClick={() => memories.showPage(null)}>
          Back to first page
        </Button>
      )}
      {next && (
        <Button disabled={busy || loading} onClick={() => memories.showPage(next)}>
          Next memories
        </Button>
      )}
      <Button
        variant="danger"
        disabled={busy || loading || deletion !== null}
        onClick={() => memories.askToDelete(ALL)}
      >
        Delete all memories
      </Button>
    </div>
  )
}
