import { File, Folder, type LucideIcon, X } from 'lucide-react'
import type { ReactNode } from 'react'
import type { VynAiReference } from '../../shared/assistant/index.ts'
import { PlainIconButton } from '../kit/index.ts'
import styles from './chips.module.css'
import { mentionText, referenceKey } from './engine/index.ts'

/** What goes along with a message. */
export const ChipList = ({ label, children }: { label: string; children: ReactNode }) => (
  <ul aria-label={label} className={styles.chips}>
    {children}
  </ul>
)

/** `name` is what the chip's button takes out again. */
export const Chip = ({
  icon: Icon,
  name,
  tooltip,
  detail,
  onRemove,
  children = name,
}: {
  icon: LucideIcon
  name: string
  tooltip?: string
  detail?: string
  onRemove?: () => void
  children?: ReactNode
}) => (
  <li title={tooltip} className={styles.chip}>
    <Icon size={14} />
    <strong>{children}</strong>
    {detail && <small>{detail}</small>}
    {onRemove && (
      <PlainIconButton label={`Remove ${name}`} icon={X} iconSize={14} className={styles.remove} onClick={onRemove} />
    )}
  </li>
)

/** Files and folders that a message refers to. Those of a message still being written can be taken out again. */
export const ReferenceChips = ({
  label,
  references,
  onRemove,
}: {
  label: string
  references: readonly VynAiReference[]
  onRemove?: (reference: VynAiReference) => void
}) => (
  <ChipList label={label}>
    {references.map(reference => (
      <Chip
        key={referenceKey(reference)}
        icon={reference.kind === 'folder' ? Folder : File}
        name={reference.name}
        tooltip={reference.path}
        onRemove={onRemove && (() => onRemove(reference))}
      >
        {mentionText(reference.kind, reference.name)}
      </Chip>
    ))}
  </ChipList>
)
