import { Download } from 'lucide-react'
import { useState } from 'react'
import type { SaveFileRequest } from '../../shared/chosen-files.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { Button, classes, useOneRun } from '../kit/index.ts'
import styles from './csv-export.module.css'

export interface CsvFile extends SaveFileRequest {
  /** What it holds, as "12 rows". */
  holds: string
}

/**
 * Makes a file and lets the user save it. Whoever has left the page meanwhile is asked nothing. What came of an export no
 * longer concerns anybody once the page shows another `selection`.
 */
export const useCsvExport = (selection: unknown) => {
  const { running, failure, forget, run, isShown } = useOneRun('The export could not be completed')
  const [outcome, setOutcome] = useState('')
  const shown = JSON.stringify(selection)
  const [concerned, setConcerned] = useState(shown)
  if (concerned !== shown) {
    setConcerned(shown)
    setOutcome('')
    forget()
  }
  return {
    running,
    failure,
    outcome,
    start: (make: () => CsvFile | Promise<CsvFile>): void => {
      setOutcome('')
      void run(async () => {
        const { holds, ...file } = await make()
        if (!isShown()) return
        const isSaved = await desktopBridge().app.saveFile(file)
        setOutcome(isSaved ? `${holds} exported` : 'Export canceled')
      })
    },
  }
}

/** The button, and before it what came of the last export. */
export const ExportButton = ({
  state: { running, failure, outcome },
  disabled,
  onClick,
}: {
  state: ReturnType<typeof useCsvExport>
  disabled: boolean
  onClick: () => void
}) => (
  <>
    {(failure || outcome) && (
      <p role={failure ? 'alert' : 'status'} className={classes(styles.outcome, failure && styles.failed)}>
        {failure || outcome}
      </p>
    )}
    <Button icon={Download} loading={running} disabled={disabled} onClick={onClick}>
      {running ? 'Exporting…' : 'Export'}
    </Button>
  </>
)
