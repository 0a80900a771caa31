/*
 * Shows the runs of one automation as cards, below a header with a refresh button and, if loading
 * failed, a notice. Runs, loading flag and error come in as props, and a refresh is only requested
 * through the callback. Runs already at hand stay visible during a reload or beside an error.
 */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import type { VynAiAutomationExecution } from '../../shared/assistant/index.ts'
import { Badge, Button, Notice, StateView } from '../kit/index.ts'
import styles from './automations.module.css'
import { executionTime, executionTone, sentence } from './labels.ts'
import { Checksum, Facts, Loading } from './parts.tsx'
import type { ReviewState } from './review.ts'

/**
 * One run with its SMS actions. The run and each action can carry a failure reason of their own,
 * so both are shown where they belong. Actions are indexed from zero and numbered from one: index
 * 0 is displayed as 1.
 */
const Execution = ({ execution }: { execution: VynAiAutomationExecution }) => {
  const { state, automation_version, attempt, definition_checksum, failure_reason, actions } = execution
  return (
    <li className={styles.card}>
      <header>
        <Badge tone={executionTone(state)}>{sentence(state)}</Badge>
        <time>{executionTime(execution)}</time>
      </header>
      <Facts
        facts={[
          ['Automation version', automation_version],
          ['Attempt', attempt],
          ['Definition', <Checksum key="definition" value={definition_checksum} />],
        ]}
      />
      {failure_reason && (
        <p className={styles.failure}>
          <TriangleAlert />
          {failure_reason}
        </p>
      )}
      <ol className={styles.actions}>
        {actions.map(action => (
          <li key={action.index}>
            <span className={styles.number}>{action.index + 1}</span>
            <div>
              <h3>SMS · {sentence(action.state)}</h3>
              <p>
                {action.provider_reference
                  ? `Provider reference ${action.provider_reference}`
                  : 'No provider reference'}
                {' · '}
                {sentence(action.delivery_semantics)}
              </p>
              {action.failure_reason && <p className={styles.bad}>{action.failure_reason}</p>}
            </div>
          </li>
        ))}
      </ol>
    </li>
  )
}

/**
 * What an empty list shows depends on why it is empty. While loading it is a loading line; after
 * an error just the notice, because "No executions yet" would claim something that was not
 * learned; otherwise that empty state. The loading flag also drives the button, so a reload with
 * runs on screen is visible there alone.
 */
export const ExecutionsTab = ({
  executions,
  loadingExecutions: loading,
  executionError: error,
  onRefresh,
}: Pick<ReviewState, 'executions' | 'loadingExecutions' | 'executionError'> & { onRefresh: () => void }) => (
  <>
    <header className={styles.runs}>
      <div>
        <h2>Automation executions</h2>
        <p>Authoritative delivery outcomes. SMS recipients and message bodies are deliberately not shown.</p>
      </div>
      <Button icon={RefreshCw} loading={loading} onClick={onRefresh}>
        Refresh
      </Button>
    </header>
    {error && (
      <Notice tone="danger" icon={TriangleAlert}>
        {error}
      </Notice>
    )}
    {executions.length > 0 ? (
      <ul className={styles.executions}>
        {executions.map(execution => (
          <Execution key={execution.id} execution={execution} />
        ))}
      </ul>
    ) : loading ? (
      <Loading>Reconciling execution history…</Loading>
    ) : (
      !error && (
        <StateView heading="h3" title="No executions yet">
          Executions will appear after the automation is deployed and receives an invoice event.
        </StateView>
      )
    )}
  </>
)
