/*
 * Draws the list of files or folders for the mention being written. State and actions come from
 * the `menu` of the hook; this component keeps no state of its own. The field of the composer
 * points at the options by their ids, while the mouse moves the active option and chooses by
 * click. Nothing is drawn without a query.
 */
import { File, Folder } from 'lucide-react'
import type { WorkspaceFileItem } from '../../../shared/workspace-files.ts'
import { classes, fileSize, Spinner, tellCutText } from '../../kit/index.ts'
import styles from './mention-menu.module.css'
import { MENTION_MENU_ID, type MentionMenu, mentionOptionId } from './use-mention-menu.ts'

/**
 * A folder shows its name; a file shows its folder and size, such as `Home · 2 KB`. A size of 0 or
 * an empty folder is left out together with the separator.
 */
const detailOf = ({ isFolder, name, folder, fileSize: size }: WorkspaceFileItem) =>
  isFolder ? name : [folder, size > 0 && fileSize(size)].filter(Boolean).join(' · ')

/** Floats above the composer, whose frame it needs around it. */
export const VynAiMentionMenu = ({ menu }: { menu: MentionMenu }) => {
  const { query, items, activeIndex, loading, error, setActiveIndex, choose } = menu
  if (!query) return null
  const [heading, things] = query.kind === 'folder' ? ['Folders', 'folders'] : ['Files', 'files']
  const noItems = query.text ? `No ${things} match.` : `Type to search your ${things}.`
  return (
    <div
      id={MENTION_MENU_ID}
      role="listbox"
      aria-label={`${heading} matching ${query.text || 'your workspace'}`}
      tabIndex={-1}
      className={styles.menu}
      onPointerOver={tellCutText}
      // The composer keeps the focus.
      onMouseDown={event => event.preventDefault()}
    >
      <p className={styles.heading}>
        {heading}
        {query.text && ` matching “${query.text}”`}
      </p>
      {loading && (
        <p className={styles.note}>
          <Spinner /> Searching…
        </p>
      )}
      {error && (
        <p className={styles.note} role="alert">
          {error}
        </p>
      )}
      {!loading && !error && items.length === 0 && <p className={styles.note}>{noItems}</p>}
      {items.map((item, index) => (
        // biome-ignore lint/a11y/useKeyWithClickEvents: the composer handles the keys
        <div
          key={item.name}
          id={mentionOptionId(index)}
          role="option"
          aria-selected={index === activeIndex}
          tabIndex={-1}
          className={classes(styles.option, index === activeIndex && styles.active)}
          onMouseMove={() => index === activeIndex || setActiveIndex(index)}
          onClick={() => choose(item)}
        >
          {item.isFolder ? <Folder /> : <File />}
          <strong>{item.fileName}</strong>
          <small>{detailOf(item)}</small>
        </div>
      ))}
    </div>
  )
}
