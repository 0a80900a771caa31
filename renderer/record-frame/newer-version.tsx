import { useRef, useState } from 'react'
import { failureKind } from '../../shared/failures.ts'
import { fields } from '../../shared/plain-checks.ts'
import { READING_MS } from '../../shared/reading-time.ts'
import { Button, Notice } from '../kit/index.ts'
import { isMadeOf, isSame } from './known-values.ts'

/** A key that is held presses again sooner. */
const HELD_MS = 700

/** Somebody else's version, which stands against what was typed. */
export const useNewerNotice = <Stored,>() => {
  const [newer, setNewer] = useState<Stored>()
  const unreadUntil = useRef(0)
  return {
    newer,
    tell: (version: Stored | undefined): void => {
      setNewer(version)
      unreadUntil.current = version ? performance.now() + READING_MS : 0
    },
    /** Whether "Save" was pressed before anybody could read of it: a second click, or a key that is held. */
    isUnread: (): boolean => {
      const now = performance.now()
      if (now >= unreadUntil.current) return false
      unreadUntil.current = Math.max(unreadUntil.current, now + HELD_MS)
      return true
    },
  }
}

/**
 * For a form that sends only what was changed in it: whether somebody else has changed the same since it was filled.
 * Such a save fails once, so that nobody's work is replaced unasked.
 */
export const useNewerVersion = <Stored extends object>(record: string) => {
  const [shown, setShown] = useState<Stored>()
  const { newer, tell, isUnread } = useNewerNotice<Stored>()
  /** What may be stored though its answer got lost. */
  const unanswered = useRef<object[]>([])
  return {
    newer,
    isUnread,
    /** The form is filled with this. */
    begin: (stored: Stored | undefined): void => {
      setShown(stored)
      tell(undefined)
    },
    /**
     * Saves the changes by `write`. `now`: the record as it was read last. A change without a value is one for which the
     * site has a value of its own.
     */
    saveOwn: async <Saved,>(changes: object, now: Stored | undefined, write: () => Promise<Saved>): Promise<Saved> => {
      tell(undefined)
      const isReplaced = ([field, value]: [string, unknown]) => {
        const saved = fields(now)[field]
        const isOwn = unanswered.current.some(sent => field in sent && isMadeOf(saved, fields(sent)[field]))
        return !isOwn && !isSame(saved, fields(shown)[field]) && !isSame(saved, value)
      }
      if (shown && now && Object.entries(changes).some(isReplaced)) {
        setShown(now)
        tell(now)
        throw new Error(`Somebody else has changed this ${record}.`)
      }
      try {
        return await write()
      } catch (failure) {
        if (failureKind(failure) === 'unavailable') unanswered.current.push(changes)
        throw failure
      }
    },
  }
}

/** Why a save failed, and the way to somebody else's version when that was why. */
export const SaveFailure = <Version,>({
  saving: { failure, forget },
  newer,
  open,
  mayReplace = true,
  dismissible = false,
}: {
  saving: { failure: string; forget: () => void }
  newer: Version | undefined
  /** Fills the form with the newer version. */
  open: (newer: Version) => void
  /** Whether the next save puts what was typed in the place of the newer version. */
  mayReplace?: boolean
  dismissible?: boolean
}) =>
  failure !== '' && (
    <Notice
      tone="danger"
      action={
        newer && (
          <Button
            variant="text"
            size="small"
            onClick={() => {
              open(newer)
              forget()
            }}
          >
            Open the newer version
          </Button>
        )
      }
      dismissLabel="Dismiss error"
      onDismiss={dismissible ? forget : undefined}
    >
      {failure}
      {newer && ' What you typed is still here, but it is not saved.'}
      {newer && mayReplace && ' Save again to put it in the place of theirs.'}
    </Notice>
  )
