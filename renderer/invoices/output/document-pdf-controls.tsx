/*
 * Turns the print options of one invoice into a request to the desktop bridge and holds the PDF
 * snapshot that comes back. A query supplies the formats, local state holds what was picked, and
 * the selection is derived from both on each render. Effects report selection and snapshot to the
 * parent. Preparing a PDF copies its settings back into the fields, while changing a field drops
 * the snapshot, so that the two agree.
 */
import { Eye, RefreshCw } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { DocumentPdfInput, DocumentPdfSnapshot, DocumentPdfTarget } from '../../../shared/document-pdf.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { Button, CheckBox, DateField, Notice, SelectField, Spinner, useOneRun } from '../../kit/index.ts'
import styles from './output.module.css'
import { usePdfOptions } from './output-queries.ts'

/** Which PDF print and save are about: the one that was previewed, or how to make one. */
export type PdfSelection = Omit<DocumentPdfInput, keyof DocumentPdfTarget | 'refresh'>

interface DocumentPdfControlsProps extends DocumentPdfTarget {
  /** Something else is being done with the invoice. */
  disabled: boolean
  /**
   * Called after the first render too, with an empty selection while the formats are still
   * loading, since the effects stand above the early return.
   */
  onSelectionChange: (selection: PdfSelection) => void
  onBusyChange: (busy: boolean) => void
  /** Null: none is selected. */
  onPreviewChange: (preview: DocumentPdfSnapshot | null) => void
}

/** Chooses how an invoice's PDF is made, and prepares it. From then on all that is done uses that very PDF. */
export const DocumentPdfControls = (props: DocumentPdfControlsProps) => {
  const { doctype, name, disabled, onSelectionChange, onBusyChange, onPreviewChange } = props
  const { data: options, error } = usePdfOptions({ doctype, name })
  const [chosenKey, setChosenKey] = useState<string>()
  const [statement, setStatement] = useState(doctype === 'Sales Invoice')
  const [asOf, setAsOf] = useState('')
  const [preview, setPreview] = useState<DocumentPdfSnapshot | null>(null)
  const { running, failure, forget, run } = useOneRun('The PDF could not be prepared.', onBusyChange)

  const formats = options?.formats ?? []
  // What was picked or last prepared wins over the server's default. With neither, no key goes
  // into the request and the list gets its placeholder entry.
  const formatKey = chosenKey ?? options?.defaultFormat ?? ''
  const format = formats.find(({ key }) => key === formatKey)
  // Statement settings go along only for a format that offers one: with the key plain this is {
  // formatKey: 'plain' }, though the statement state may still be true from the format before.
  const choice: PdfSelection = {
    ...(formatKey && { formatKey }),
    ...(format?.statementAvailable && { statement, ...(asOf && { asOf }) }),
  }
  const selection = preview ? { previewId: preview.previewId } : choice

  // Effect events see the newest callbacks and values, so a parent that passes new functions at
  // each render doesn't set the effects off again.
  const reportSelection = useEffectEvent(() => onSelectionChange(selection))
  const reportPreview = useEffectEvent(() => onPreviewChange(preview))
  // biome-ignore lint/correctness/useExhaustiveDependencies: an equal selection is no news
  useEffect(() => reportSelection(), [JSON.stringify(selection)])
  // biome-ignore lint/correctness/useExhaustiveDependencies: reported whenever it changes
  useEffect(() => reportPreview(), [preview])

  // A failed reread keeps the data read before, so the controls stay and the error shows just when
  // there is none.
  if (!options) {
    return error ? (
      <Notice tone="danger">{error.message}</Notice>
    ) : (
      <p role="status" className={styles.loading}>
        <Spinner /> Loading print formats…
      </p>
    )
  }

  const prepare = (refresh: boolean) => {
    if (disabled) return
    void run(async () => {
      if (!format || options.available !== true) throw new Error('Choose an available print format.')
      const made = await desktopBridge().documents.previewPdf({
        doctype,
        name,
        // What was saved or printed before may lack a payment that was made since.
        ...(preview && !refresh ? selection : { ...choice, refresh: true }),
      })
      // Set directly and not through choose, which would drop the snapshot just received. The
      // fields take over what the PDF was made with: an asOf of 2026-03-01 fills the date and goes
      // into the next fresh request.
      setPreview(made)
      setChosenKey(made.formatKey)
      // Without a statement, the earlier tick and date are kept for a format that has one.
      if (formats.find(({ key }) => key === made.formatKey)?.statementAvailable) {
        setStatement(made.statement)
        setAsOf(made.asOf ?? '')
      }
    })
  }
  /** Another choice: what was prepared is no longer it. */
  const choose = (change: () => void) => {
    change()
    setPreview(null)
    forget()
  }
  const fixed = disabled || running
  // A missing format blocks the buttons but not the fields, or none could ever be picked.
  const unavailable = fixed || !format || options.available !== true
  const version = preview?.sourceModified
  const note = preview
    ? `Preview, save, print and email drafts use this PDF snapshot.${version ? ` Source version: ${version}.` : ''}`
    : 'PDFs use the selected format configured on your server. Generate a fresh PDF to include later changes.'

  return (
    <section className={styles.panel} aria-label="Invoice PDF">
      <div className={styles.fields}>
        <SelectField
          label="Print format"
          value={formatKey}
          choices={[
            ...(formatKey ? [] : [{ value: '', label: 'Choose a print format' }]),
            ...formats.map(({ key, label }) => ({ value: key, label })),
          ]}
          disabled={fixed}
          onChange={key => choose(() => setChosenKey(key))}
        />
        {format?.statementAvailable && (
          <DateField
            label="Statement as of"
            value={asOf}
            disabled={fixed}
            onChange={date => choose(() => setAsOf(date))}
          />
        )}
      </div>
      <div className={styles.actions}>
        {format?.statementAvailable && (
          <CheckBox checked={statement} disabled={fixed} onChange={checked => choose(() => setStatement(checked))}>
            Include customer statement
          </CheckBox>
        )}
        <Button icon={Eye} loading={running} disabled={unavailable} onClick={() => prepare(false)}>
          Preview PDF
        </Button>
        <Button icon={RefreshCw} disabled={unavailable} onClick={() => prepare(true)}>
          Generate fresh PDF
        </Button>
      </div>
      <p className={styles.note}>
        {note}
        {format?.statementAvailable && !asOf && ' An empty statement date uses today on the server.'}
      </p>
      {failure && <Notice tone="danger">{failure}</Notice>}
    </section>
  )
}
