import { KanbanSquare, Pencil, Printer, Save, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button, ConfirmDialog, Notice, RetryButton } from '../kit/index.ts'
import { navigate, pathSegment } from '../shell/index.ts'
import type { RecordActions } from './record-actions.ts'
import styles from './record-detail.module.css'
import type { RecordDetailProps } from './record-detail.tsx'

type Removal = Parameters<RecordActions['remove']>[0]

const failureOrder = ['expense', 'contact', 'product', 'invoice', 'print', 'pdf'] as const

/** The actions that the record allows, and below them what went wrong. */
export const ActionRow = ({
  actions,
  title,
  target: { id, contactKind = 'customer' },
}: {
  actions: RecordActions
  title: string
  target: RecordDetailProps
}) => {
  const { offers, running, locked, failures, unknown } = actions
  const [asking, setAsking] = useState<Removal | null>(null)

  const removals: Record<Removal, { offered: boolean; label: string; question: string; consequence?: string }> = {
    expense: { offered: offers.deleteExpense, label: 'Delete draft', question: `Delete draft expense ${id}?` },
    contact: {
      offered: offers.deleteContact,
      label: `Delete ${contactKind}`,
      question: `Delete ${contactKind} ${title}?`,
      consequence: 'The server will block deletion when protected records use this contact.',
    },
    product: { offered: offers.deleteProduct, label: 'Delete product', question: `Delete product ${title}?` },
    invoice: {
      offered: offers.deleteInvoice,
      label: 'Delete invoice',
      question: `Delete Sales Invoice draft ${id}?`,
    },
  }
  const outputs = [
    { name: 'print', label: 'Print invoice', icon: Printer },
    { name: 'pdf', label: 'Save PDF', icon: Save },
  ] as const
  const encoded = pathSegment(id)
  const links = [
    { offered: offers.taskBoard, label: 'View task board', icon: KanbanSquare, path: `/projects/${encoded}/tasks` },
    { offered: offers.editInvoice, label: 'Edit invoice', icon: Pencil, path: `/sales/${encoded}/edit` },
    { offered: offers.editExpense, label: 'Edit expense', icon: Pencil, path: `/expenses/${encoded}/edit` },
    { offered: offers.editProduct, label: 'Edit product', icon: Pencil, path: `/inventory/${encoded}/edit` },
  ].filter(({ offered }) => offered)

  const printing = running === 'print' || running === 'pdf'
  const shownOutputs = offers.output || printing ? outputs : []
  const shownRemovals = (Object.keys(removals) as Removal[]).filter(name => removals[name].offered || running === name)
  const messages = [
    ...failureOrder.flatMap(name => failures[name] ?? []).map(text => ({ text, retry: undefined })),
    ...(unknown.product ? [{ text: 'Product action availability could not be checked.', retry: unknown.product }] : []),
    ...(unknown.draft
      ? [{ text: 'Sales Invoice draft action availability could not be checked.', retry: unknown.draft }]
      : []),
  ]
  const asked = asking && removals[asking]

  if (shownOutputs.length + links.length + shownRemovals.length + messages.length === 0) return null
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
            onClick={() => actions.print(name)}
          >
            {label}
          </Button>
        ))}
        {links.map(({ label, icon, path }) => (
          <Button key={label} icon={icon} disabled={locked} onClick={() => actions.isLocked() || navigate(path)}>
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
          setAsking(null)
          if (asking) actions.remove(asking)
        }}
      >
        This cannot be undone. {asked?.consequence}
      </ConfirmDialog>
    </div>
  )
}
