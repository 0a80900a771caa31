/*
 * Reads one document request and shows it as a card, a failure with a retry, or a loading line.
 * The query feeds both `useReading`, for the error and the retry, and `useKeptAnswer`, for the
 * work to show. Work comes first in that choice, so a failed reading is shown here only while
 * there is no work.
 */
import { useQuery } from '@tanstack/react-query'
import { X } from 'lucide-react'
import type { VynAiDocumentTarget } from '../../../shared/assistant/index.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Button, isRefusal, messageOf, Notice, Spinner, useKeptAnswer, useReading } from '../../kit/index.ts'
import styles from './document-work.module.css'
import { VynAiDocumentWorkCard } from './document-work-card.tsx'

/**
 * Both ids are in the key, so a late answer for a former target can't fill the present one.
 */
const useDocumentWork = ({ chatId, iterationId }: VynAiDocumentTarget) =>
  useQuery({
    queryKey: ['vyn-ai-document-work', chatId, iterationId],
    queryFn: () => desktopBridge().vynAi.documentWork({ chatId, iterationId }),
    staleTime: 0,
    gcTime: 0,
    retry: false,
  })

/** The documents that a notification has led to, between the conversation and the composer. */
export const VynAiDocumentReview = ({ target, onClose }: { target: VynAiDocumentTarget; onClose: () => void }) => {
  const read = useDocumentWork(target)
  const { error, retry } = useReading(read)
  // `read.data` is gone while an emptied cache is read anew. The kept answer leaves the card
  // mounted, and with it the feedback being written.
  const work = useKeptAnswer(read.data, isRefusal(read.error))
  return (
    <section aria-label="Requested document review" className={styles.review}>
      <div>
        <Button variant="ghost" size="small" icon={X} className={styles.close} onClick={onClose}>
          Close document review
        </Button>
        {work ? (
          <VynAiDocumentWorkCard work={work} chatId={target.chatId} framed={false} />
        ) : error ? (
          <Notice
            tone="danger"
            action={
              <Button variant="text" onClick={retry}>
                Retry review
              </Button>
            }
          >
            {messageOf(error, 'The document request could not be loaded.')}
          </Notice>
        ) : (
          <p role="status" className={styles.loading}>
            <Spinner />
            Loading document review…
          </p>
        )}
      </div>
    </section>
  )
}
