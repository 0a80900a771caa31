import { ChevronRight } from 'lucide-react'
import type { HTMLAttributes } from 'react'
import type { FolderCrumb } from '../../shared/workspace-files.ts'
import { classes } from '../kit/index.ts'
import styles from './files.module.css'

/** The way to the folder shown. Each step but the last opens its folder and takes rows that are dropped on it. */
export const FolderPath = ({
  crumbs,
  dropTarget,
  dropProps,
  onOpen,
}: {
  crumbs: readonly FolderCrumb[]
  dropTarget: string | null
  dropProps: (folder: string) => HTMLAttributes<HTMLElement>
  onOpen: (folder: string) => void
}) => (
  <nav aria-label="Folder path" className={styles.path}>
    {crumbs.map(({ name, label }, index) =>
      index === crumbs.length - 1 ? (
        <span key={name} aria-current="location" title={label}>
          {label}
        </span>
      ) : (
        <span key={name}>
          <button
            type="button"
            title={label}
            className={classes(dropTarget === name && styles.dropTarget)}
            onClick={() => onOpen(name)}
            {...dropProps(name)}
          >
            {label}
          </button>
          <ChevronRight />
        </span>
      ),
    )}
  </nav>
)
