/*
 * Draws the page on which drafted automations are listed, inspected and decided on. One
 * AutomationReview object, kept for as long as the page is mounted, owns the state. The page
 * subscribes to it and passes the current snapshot down to the list, the detail pane and the
 * dialog, while clicks travel back as calls on the same object. Effects start it with the realtime
 * bridge and report the connection to it. The detail pane shows a record when one is loaded and
 * otherwise the reason why there is none.
 */
import { Sparkles, TriangleAlert, Workflow } from 'lucide-react'
import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { VynAiCustomization } from '../../shared/assistant/index.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import {
  Badge,
  Button,
  type ButtonProps,
  buttonLook,
  classes,
  isFocusLost,
  Notice,
  StateView,
  Tabs,
} from '../kit/index.ts'
import { Link, useAppStore } from '../shell/index.ts'
import { AutomationList } from './automation-list.tsx'
import styles from './automations.module.css'
import { DecisionDialog } from './decision-dialog.tsx'
import { approvalExpired, type DecisionKind } from './decisions.ts'
import { ExecutionsTab } from './executions-tab.tsx'
import { customizationDateLabel, customizationTone, sentence } from './labels.ts'
import { Loading } from './parts.tsx'
import { AutomationReview, type ReviewState } from './review.ts'
import { ReviewTab } from './review-tab.tsx'

/**
 * The complete Record makes a decision without a button a type error. The order on screen does not
 * come from here but from the list that decisionAvailability returns.
 */
const buttons: Readonly<Record<DecisionKind, readonly [label: string, look: ButtonProps['variant']]>> = {
  reissue: ['Reissue approval', 'secondary'],
  reject: ['Reject', 'danger'],
  approve: ['Approve revision', 'secondary'],
  deploy: ['Deploy', 'primary'],
  rollback: ['Rollback', 'danger'],
}

/**
 * The clock overrules the stored status: an approval still recorded as "approved" reads "Expired"
 * once its expires_at has passed. A consumed one keeps its own status, because it has already been
 * used and its expiry no longer matters.
 */
const approvalState = (customization: VynAiCustomization): string => {
  const status = customization.approval?.status ?? 'not requested'
  return approvalExpired(customization) && status !== 'consumed' ? 'Expired' : sentence(status)
}

/** A decision that was made is offered no more, and its button took the focus along: the keyboard goes on beside it. */
const useFocusAfterDecision = (deciding: DecisionKind | undefined, available: readonly DecisionKind[]) => {
  // Attached to the footer in Detail, which has tabIndex -1 because a plain footer could not
  // otherwise take focus from a script.
  const place = useRef<HTMLElement>(null)
  // The decision seen by the previous run of the effect. As a ref it can be updated without
  // causing another render.
  const last = useRef(deciding)
  useEffect(() => {
    // True when a decision has just ended and is no longer offered. After a successful approval
    // "approve" drops out of the list, so the focus moves; after a cancel it is still there and
    // nothing happens. The end of the decision and the shorter list must arrive in the same run,
    // since the next line forgets the kind.
    const isGone = !deciding && last.current !== undefined && !available.includes(last.current)
    last.current = deciding
    // Focus moves only if it was really lost, so a user who has already gone elsewhere is not
    // pulled back.
    if (isGone && isFocusLost()) place.current?.focus()
  }, [deciding, available])
  return place
}

const Detail = ({
  review,
  state,
  detail,
}: {
  review: AutomationReview
  state: ReviewState
  /**
   * Passed beside the state because the page has already checked that it is not null.
   */
  detail: VynAiCustomization
}) => {
  const { available, executions, section, detailError, pending } = state
  // The record's state is renamed here, as the name is taken by the state of the whole review.
  const { title, request_text, state: stands, updated_at, approval } = detail
  const decisions = useFocusAfterDecision(pending?.kind, available)
  return (
    <>
      <header className={styles.head}>
        <div>
          <p>Proposed automation</p>
          <h2>{title}</h2>
          <p>{request_text}</p>
        </div>
        <div>
          <Badge tone={customizationTone(stands)}>{sentence(stands)}</Badge>
          <p>Updated {customizationDateLabel(updated_at)}</p>
        </div>
      </header>
      {detailError && (
        <div className={styles.notice}>
          <Notice
            tone="danger"
            icon={TriangleAlert}
            action={
              <Button variant="text" size="small" onClick={() => void review.refreshSelected(true)}>
                Refresh
              </Button>
            }
          >
            {detailError}
          </Notice>
        </div>
      )}
      <div className={styles.tabs}>
        <Tabs
          label="Customization detail"
          value={section}
          onChange={chosen => review.open(chosen)}
          tabs={[
            { value: 'preview', label: 'Review' },
            {
              value: 'executions',
              label: (
                <>
                  Executions <small>{executions.length}</small>
                </>
              ),
            },
          ]}
        />
      </div>
      {/* Another record begins at its top. */}
      <div key={`${detail.id} ${section}`} className={styles.body}>
        {section === 'preview' ? (
          <ReviewTab customization={detail} />
        ) : (
          <ExecutionsTab {...state} onRefresh={() => void review.loadExecutions(detail.id)} />
        )}
      </div>
      <footer ref={decisions} tabIndex={-1} className={styles.foot}>
        <div>
          <p>Approval</p>
          <p>
            <strong>{approvalState(detail)}</strong>
            {approval?.expires_at && ` · Expires ${customizationDateLabel(approval.expires_at)}`}
          </p>
        </div>
        {available.map(kind => {
          const [label, variant] = buttons[kind]
          return (
            <Button key={kind} variant={variant} onClick={() => review.beginDecision(kind)}>
              {label}
            </Button>
          )
        })}
      </footer>
    </>
  )
}

/**
 * Fills the detail pane while no record is loaded: an invitation to the chat, a loading line, or
 * an alert with the error.
 */
const Nothing = ({ selectedId, loadingDetail, detailError }: ReviewState) => {
  // Comes first, so that an empty selection shows neither a loading line nor an error.
  if (selectedId === null)
    return (
      <StateView
        icon={Workflow}
        title="Build a business automation with Vyn AI"
        action={
          <Link to="/vyn-ai" className={classes(buttonLook, styles.chat)}>
            <Sparkles />
            Open Vyn AI chat
          </Link>
        }
      >
        Describe the workflow in chat. Vyn will prepare and test a draft here before anything can reach production.
      </StateView>
    )
  return loadingDetail ? (
    <Loading>Loading the authoritative preview…</Loading>
  ) : (
    <p role="alert" className={styles.loading}>
      {detailError || 'This customization is unavailable.'}
    </p>
  )
}

/** The automations that the assistant has drafted: reviewed, approved, deployed and rolled back, each step by name. */
export const VynAiCustomizationsPage = () => {
  // The initialiser function runs for the first render's state only. Constructing the object
  // directly in the render would make a new one each time and lose subscriptions and selection.
  const [review] = useState(() => new AutomationReview(desktopBridge().vynAi))
  // Both methods are passed without their object, so they must work unbound. The snapshot has to
  // stay the same reference until something changes, or React would keep rendering.
  const state = useSyncExternalStore(review.subscribe, review.get)
  const connection = useAppStore(store => store.connection)
  // What start returns goes to React as the effect's cleanup. Effects run in the order they are
  // written, so on mounting the review is started before it learns of the connection.
  useEffect(() => review.start(desktopBridge().realtime), [review])
  useEffect(() => review.setConnection(connection), [review, connection])

  const { detail, pending, mutating } = state
  return (
    <div className={styles.page}>
      <AutomationList review={review} state={state} />
      <div className={styles.detail}>
        {detail ? <Detail review={review} state={state} detail={detail} /> : <Nothing {...state} />}
      </div>
      {pending && detail && (
        <DecisionDialog review={review} title={detail.title} pending={pending} mutating={mutating} />
      )}
    </div>
  )
}
