/*
 * Asks the assistant for a product description and hands it to `onApply` once the user accepts it.
 * The options query decides whether the panel shows at all; a click then runs one request, and its
 * answer is kept together with a snapshot of the facts behind it. As long as that snapshot differs
 * from the current one, the suggestion can be read but not applied. The state outlives the times
 * when the panel is hidden.
 */
import { useQuery } from '@tanstack/react-query'
import { Check, Sparkles, X } from 'lucide-react'
import { useRef, useState } from 'react'
import {
  MAX_PRODUCT_DESCRIPTION_LENGTH,
  type ProductDescriptionFacts,
  productDescriptionFacts,
  productDescriptionSuggestion,
} from '../../../../shared/assistant/product-description.ts'
import { desktopBridge } from '../../../desktop-bridge.ts'
import { Button, isRefusal, Notice, useKeptAnswer, useOneRun } from '../../../kit/index.ts'
import { personOf, useAppStore } from '../../../shell/index.ts'
import styles from './product-composer.module.css'

/**
 * A longer name isn't cut: it disables asking. Surrounding spaces count towards the length.
 */
const LONGEST_NAME = 140

interface DescriptionSuggestionProps {
  /** The description may be written just now. */
  writable: boolean
  /** What the user sees of the product. */
  facts: ProductDescriptionFacts
  onApply: (description: string) => void
}

/** Has the assistant write a description, for the user to look at and take over. Nothing shows where it can't. */
export const DescriptionSuggestion = ({ writable, facts, onApply }: DescriptionSuggestionProps) => {
  const session = useAppStore(state => state.session)
  // Part of the query key and of the snapshot: when it changes, the options are read anew and a
  // suggestion goes stale.
  const scope = session && personOf(session)
  const vynAi = desktopBridge().vynAi
  const enabled = writable && session?.vynAiAvailable === true
  const reading = useQuery({
    queryKey: ['product-description-options', scope],
    queryFn: () => vynAi.productDescriptionOptions(),
    enabled,
    staleTime: 0,
  })
  // Carries the last options over a time without data, such as after the cache was emptied. A
  // refusal ends that.
  const options = useKeptAnswer(reading.data, isRefusal(reading.error))
  /** The suggestion, with what it was made from. */
  const [shown, setShown] = useState<{ description: string; snapshot: string } | null>(null)
  const { running, failure, run } = useOneRun('Product description suggestions are unavailable.')
  // Hooks have to stay above the early return below, as React needs the same ones on each render.
  const request = useRef<HTMLButtonElement>(null)

  // While a save runs nothing shows, and what was suggested comes back when it fails.
  if (!enabled || options?.available !== true || options.max_length !== MAX_PRODUCT_DESCRIPTION_LENGTH) return null

  // Compared as text because `facts` may be a new object on each render. Going from "Mug" to "Cup"
  // makes a suggestion stale, and going back makes it valid again.
  const snapshot = JSON.stringify([scope, facts])
  const isStale = shown !== null && shown.snapshot !== snapshot
  const canAsk =
    facts.name.trim() !== '' &&
    facts.name.length <= LONGEST_NAME &&
    (facts.description ?? '').length <= MAX_PRODUCT_DESCRIPTION_LENGTH

  // Uses the snapshot of the render that was clicked in, so an edit made while the answer is on
  // its way marks it stale on arrival.
  const suggest = () =>
    run(async () => {
      // Cleared first, so a failed request doesn't leave the previous suggestion standing.
      setShown(null)
      const answer = await vynAi.suggestProductDescription(productDescriptionFacts(facts))
      // A blank answer ends as a failure here, with nothing shown.
      setShown({ ...productDescriptionSuggestion(answer), snapshot })
    })
  // The button that was pressed disappears with the suggestion, so the focus goes back to the one
  // that asks.
  const close = () => {
    setShown(null)
    request.current?.focus()
  }

  return (
    <section className={styles.suggesting} aria-label="Description suggestion">
      <Button ref={request} icon={Sparkles} loading={running} disabled={!canAsk} onClick={() => void suggest()}>
        {running ? 'Preparing suggestion…' : 'Suggest description'}
      </Button>
      <p className={styles.hint}>Review the suggestion before applying it. Save the product when you are ready.</p>
      {failure && <Notice tone="danger">{failure}</Notice>}
      {shown && (
        <div className={styles.suggestion}>
          <h4>Suggested description</h4>
          <p>{shown.description}</p>
          {isStale && (
            <p role="status" className={styles.hint}>
              Product details changed. Generate a new suggestion to use the current details.
            </p>
          )}
          <div className={styles.choices}>
            <Button
              variant="primary"
              icon={Check}
              disabled={isStale || running}
              onClick={() => {
                // The applied text can come back as part of `facts` and make this suggestion
                // stale, so it is closed in the same step.
                onApply(shown.description)
                close()
              }}
            >
              Apply suggestion
            </Button>
            <Button icon={X} onClick={close}>
              Dismiss
            </Button>
          </div>
        </div>
      )}
    </section>
  )
}
