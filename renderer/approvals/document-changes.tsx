/*
 * Lays out a document action in full before it's decided on: its reason, the effects worth a
 * warning, a table of values before and after, and the approvals that it depends on. Whether the
 * action allocates a payment is worked out once and then selects the wording of the notes, the
 * count and the row labels. Parts without content are left out, except that an empty list of
 * changes is stated in words.
 */
import {
  type ApprovalDocumentAction,
  type DocumentChange,
  isPaymentAllocationAction,
  nativeDocumentActionLabels,
} from '../../shared/approvals.ts'
import styles from './approvals.module.css'

/** A value that isn't there and one that is empty are told apart. */
const Value = ({ text }: { text: string | null }) => {
  // React draws nothing for null or '', so without these words a removed value, an emptied one and
  // a fault in drawing would look alike.
  if (text === null) return <em>Not set</em>
  return text === '' ? <em>Empty</em> : text
}

/**
 * Only changes in the 'item' section get a row position, taken from `row_index` as it is. With
 * section 'item', index 2, label 'Note', field 'note' and row name 'r7', the header reads 'Item
 * row 2', then 'Note note · r7'. A null `row_name` drops the dot along with the name.
 */
const ChangeRow = ({ change, row }: { change: DocumentChange; row: string }) => (
  <tr>
    <th scope="row">
      {change.section === 'item' && (
        <>
          {row} {change.row_index}
          <br />
        </>
      )}
      <strong>{change.label}</strong>{' '}
      <small>
        {change.field}
        {change.row_name !== null && ` · ${change.row_name}`}
      </small>
    </th>
    <td>
      <Value text={change.before} />
    </td>
    <td>
      <Value text={change.after} />
    </td>
  </tr>
)

/** Everything that a decision would do to the document. */
export const DocumentChanges = ({ action }: { action: ApprovalDocumentAction }) => {
  const { changes, dependencies, reason } = action
  // With one change, the caption says '1 allocation details' when this is true and '1 field
  // changes' otherwise. It also turns 'Item row' into 'Payment row'.
  const isPayment = isPaymentAllocationAction(action.action)
  return (
    <section className={styles.changes} aria-label="Complete document changes">
      <h3>{nativeDocumentActionLabels[action.action]}</h3>
      {reason !== null && (
        <p>
          Request reason:{' '}
          <strong>
            <Value text={reason} />
          </strong>
        </p>
      )}
      {action.creates_draft && <p>This creates an amendment draft. Submission requires a separate action.</p>}
      {isPayment && (
        <p>
          This changes the invoice allocation of an existing payment. Its original funds, posting date and unrelated
          allocations are preserved.
        </p>
      )}
      <p className={styles.caption}>
        {changes.length > 0
          ? `${changes.length} ${isPayment ? 'allocation details' : 'field changes'}. All proposed values are shown below.`
          : 'No field values are being edited.'}
      </p>
      {changes.length > 0 && (
        <table>
          <caption className={styles.unseen}>Complete before and after values</caption>
          <thead>
            <tr>
              <th scope="col">Field</th>
              <th scope="col">Before</th>
              <th scope="col">After</th>
            </tr>
          </thead>
          <tbody>
            {changes.map(change => (
              <ChangeRow
                key={`${change.section} ${change.row_name} ${change.field}`}
                change={change}
                row={isPayment ? 'Payment row' : 'Item row'}
              />
            ))}
          </tbody>
        </table>
      )}
      {dependencies.length > 0 && (
        <section aria-label="Completed prerequisite approvals">
          <h3>Completed prerequisite approvals</h3>
          <p>This action depends on these verified approval receipts.</p>
          <ul>
            {dependencies.map(({ request_id, receipt_digest }) => (
              <li key={request_id}>
                Request: <code>{request_id}</code>
                <br />
                Receipt: <code>{receipt_digest}</code>
              </li>
            ))}
          </ul>
        </section>
      )}
    </section>
  )
}
