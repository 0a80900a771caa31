// What has become of a draft that somebody is writing on and that can't be changed any more.

import { useQuery } from '@tanstack/react-query'
import { LockKeyhole } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button, failureKind, Notice, StateView } from '../kit/index.ts'
import { navigate } from '../shell/index.ts'
import { type RecordTarget, recordDetailQuery } from './record-detail-query.ts'

/** What its own read says of it: that has failed, or grants no change. */
interface Draft extends RecordTarget {
  closed: boolean
  /** Begins a sentence. */
  name: string
  /** Its own page, and the list for one that is gone. */
  page: string
  list: string
}

export interface DraftEnd {
  /** It isn't known yet whether the draft has been submitted or deleted, or is closed for another reason. */
  looking: boolean
  /** Empty when it was neither. */
  sentence: string
  /** Leads on from there. */
  action: ReactNode
}

export const useDraftEnd = ({ closed, name, page, list, ...target }: Draft): DraftEnd => {
  const { data, error, isFetching } = useQuery({ ...recordDetailQuery(target), enabled: closed, staleTime: 0 })
  const isDeleted = closed && failureKind(error) === 'gone'
  const isSubmitted = closed && !isDeleted && (data?.docstatus ?? 0) > 0
  return {
    looking: closed && !isDeleted && !isSubmitted && isFetching,
    sentence: isDeleted
      ? `${name} has been deleted.`
      : isSubmitted
        ? `${name} has been submitted, so it can’t be changed any more.`
        : '',
    action: (
      <Button variant="text" onClick={() => navigate(isDeleted ? list : page)}>
        {isDeleted ? 'Back to the list' : 'Open it'}
      </Button>
    ),
  }
}

/** Above what was written on it. */
export const DraftEndNotice = ({ sentence, action }: DraftEnd) =>
  sentence && (
    <Notice tone="danger" action={action}>
      {sentence} What you typed is still here, but it is not saved.
    </Notice>
  )

/** In the place of an editor in which nothing was written. */
export const DraftEndState = ({ sentence, action }: DraftEnd) => (
  <StateView icon={LockKeyhole} title={sentence} role="alert" action={action} />
)
