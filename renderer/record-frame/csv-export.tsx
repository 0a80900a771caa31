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

/** Makes a file and lets the user save it. Whoever has left the page meanwhile is asked nothing. */
export const useCsvExport = () => {
  const { running, failure, forget, run, isShown } = useOneRun('The export could not be completed')
  const [outcome, setOutcome] = useState('')
  return {
    running,
    failure,
    outcome,
    /** What came of the last export no longer concerns what is shown. */
    forget: () => {
      forget()
      setOutcome('')
    },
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
