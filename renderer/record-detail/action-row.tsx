/*
 * Draws the buttons to print, open or delete a record, and below them the notices about what
 * failed. `places` decides which buttons are there, `offers` whether one is withheld, and
 * `running` and `locked` how they look meanwhile; all of it comes from the caller's `actions`.
 * Printing and links act on the click itself. A deletion takes a detour: its button only sets
 * `asking`, which opens the dialog, and the dialog's confirmation calls `actions.remove`.
 */
import { KanbanSquare, Pencil, Printer, Save, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button, ConfirmDialog, Notice, RetryButton } from '../kit/index.ts'
import { navigate, pathSegment } from '../shell/index.ts'
import type { RecordActions, RecordDetailProps } from './record-actions.ts'
import styles from './record-detail.module.css'

/**
 * Taken from `remove` itself: a new kind of deletion there won't compile here until `removals` has
 * an entry for it.
 */
type Removal = Parameters<RecordActions['remove']>[0]
type Offer = keyof RecordActions['offers']

/**
 * Notices come in this order, whichever action failed first. A failure whose name is missing here
 * would not be shown.
 */
const failureOrder = ['expense', 'contact', 'product', 'invoice', 'print', 'pdf'] as const

/** The actions that the record allows, and below them what went wrong. */
export const ActionRow = ({
  actions,
  title,
  number,
  target: { id, contactKind = 'customer' },
}: {
  actions: RecordActions
  title: string
  /** What people call it. */
  number: string
  target: RecordDetailProps
}) => {
  // `locked` is as old as the last drawing. The links therefore also ask `actions.isLocked()`
  // within the click.
  const { offers, places, running, locked, failures, unknown } = actions
  // The deletion that the dialog asks about, or null while it is closed.
  const [asking, setAsking] = useState<Removal | null>(null)

  // `running` and `remove` go by the key, `offers` and `places` by `offer`: `expense` belongs to
  // `deleteExpense`. The order of the keys is the order of the buttons.
  const removals: Record<Removal, { offer: Offer; label: string; question: string; consequence?: string }> = {
    expense: { offer: 'deleteExpense', label: 'Delete draft', question: `Delete draft expense ${number}?` },
    contact: {
      offer: 'deleteContact',
      label: `Delete ${contactKind}`,
      question: `Delete ${contactKind} ${title}?`,
      consequence: 'The server will block deletion when protected records use this contact.',
    },
    product: { offer: 'deleteProduct', label: 'Delete product', question: `Delete product ${title}?` },
    invoice: {
      offer: 'deleteInvoice',
      label: 'Delete invoice',
      question: `Delete Sales Invoice draft ${number}?`,
    },
  }
  const outputs = [
    { name: 'print', label: 'Print invoice', icon: Printer },
    { name: 'pdf', label: 'Save PDF', icon: Save },
  ] as const
  const encoded = pathSegment(id)
  const links = [
    { offer: 'taskBoard', label: 'View task board', icon: KanbanSquare, path: `/projects/${encoded}/tasks` },
    { offer: 'editInvoice', label: 'Edit invoice', icon: Pencil, path: `/sales/${encoded}/edit` },
    { offer: 'editExpense', label: 'Edit expense', icon: Pencil, path: `/expenses/${encoded}/edit` },
    { offer: 'editProduct', label: 'Edit product', icon: Pencil, path: `/inventory/${encoded}/edit` },
  ] as const
  const shownLinks = links.filter(({ offer }) => places[offer])

  // Both output buttons stay while one of them works, even if `places.output` goes meanwhile;
  // otherwise the loading mark would vanish halfway.
  const printing = running === 'print' || running === 'pdf'
  const shownOutputs = places.output || printing ? outputs : []
  // Likewise, a deletion that runs keeps its button after its place is gone.
  const shownRemovals = (Object.keys(removals) as Removal[]).filter(
    name => places[removals[name].offer] || running === name,
  )
  // Only the checks carry a query to repeat, and so get a retry button. A failed action is started
  // again by its own button.
  const messages = [
    ...failureOrder.flatMap(name => failures[name] ?? []).map(text => ({ text, retry: undefined })),
    ...(unknown.product ? [{ text: 'Product action availability could not be checked.', retry: unknown.product }] : []),
    ...(unknown.draft
      ? [{ text: 'Sales Invoice draft action availability could not be checked.', retry: unknown.draft }]
      : []),
  ]
  const asked = asking && removals[asking]

  // Without buttons and messages, not even an empty frame is left in the page.
  if (shownOutputs.length + shownLinks.length + shownRemovals.length + messages.length === 0) return null
  return (
    <div className={styles.actions}>
      <div className={styles.buttons}>
        {shownOutputs.map(({ name, label, icon }) => (
          <Button
            key={name}
            variant={name === 'print' ? 'primary' : 'secondary'}
            icon={icon}
            loading={running === name}
            disabled={locked}
            withheld={!offers.output && !printing}
            onClick={() => actions.print(name)}
          >
            {label}
          </Button>
        ))}
        {shownLinks.map(({ offer, label, icon, path }) => (
          <Button
            key={label}
            icon={icon}
            disabled={locked}
            withheld={!offers[offer]}
            onClick={() => actions.isLocked() || navigate(path)}
          >
            {label}
          </Button>
        ))}
        {shownRemovals.map(name => (
          <Button
            key={name}
            variant="danger"
            icon={Trash2}
            loading={running === name}
            disabled={locked}
            withheld={!offers[removals[name].offer] && running !== name}
            onClick={() => setAsking(name)}
          >
            {removals[name].label}
          </Button>
        ))}
      </div>
      {messages.map(({ text, retry }) => (
        <Notice key={text} tone="danger" action={retry && <RetryButton retry={() => void retry.refetch()} />}>
          {text}
        </Notice>
      ))}
      <ConfirmDialog
        open={asking !== null}
        title={asked?.question ?? ''}
        confirm={asked?.label ?? ''}
        danger
        onClose={() => setAsking(null)}
        onConfirm={() => {
          // The dialog closes before the work begins. `asking` still holds the name below, as the
          // new state is seen only by the next drawing.
          setAsking(null)
          if (asking) actions.remove(asking)
        }}
      >
        This cannot be undone. {asked?.consequence}
      </ConfirmDialog>
    </div>
  )
}
