/*
 * Draws the references of a message as a list of chips, and nothing when there are none.
 */
import { File, Folder, X } from 'lucide-react'
import type { VynAiReference } from '../../../shared/assistant/index.ts'
import { PlainIconButton } from '../../kit/index.ts'
import { mentionText, referenceKey } from '../engine/index.ts'
import styles from './reference-chips.module.css'

/** The files and folders of a message. Those of one that is being written can be removed. */
export const ReferenceChips = ({
  references,
  onRemove,
}: {
  references: readonly VynAiReference[]
  /**
   * Its presence decides between the two uses: with it each chip gets a remove button and the list
   * another label, without it the chips are for reading.
   */
  onRemove?: (reference: VynAiReference) => void
}) =>
  references.length > 0 && (
    <ul
      className={styles.chips}
      aria-label={onRemove ? 'Files and folders referenced in this message' : 'Referenced files and folders'}
    >
      {references.map(reference => {
        const { kind, name, path } = reference
        // Two references can share a name; the path in the title tells them apart.
        return (
          <li key={referenceKey(reference)} title={path}>
            {kind === 'folder' ? <Folder /> : <File />}
            <strong>{mentionText(kind, name)}</strong>
            {onRemove && <PlainIconButton label={`Remove ${name}`} icon={X} onClick={() => onRemove(reference)} />}
          </li>
        )
      })}
    </ul>
  )
