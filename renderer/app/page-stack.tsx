import { Activity, type ReactElement, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { isFocusLost } from '../kit/index.ts'
import styles from './page-stack.module.css'

/**
 * A page, and over it or in its place a record that was opened from it. The page below lives on: when the record is
 * closed, it is as it was left, and what had the focus there has it again.
 */
export const PageStack = ({
  below,
  record,
  hidden = false,
}: {
  below: ReactElement
  record?: ReactElement
  /** The record takes the whole place. */
  hidden?: boolean
}) => {
  const covered = record !== undefined
  const focused = useRef<HTMLElement>(null)
  const [recordIsSeen, setRecordIsSeen] = useState(false)

  // To make a long list inert takes the browser half as long as to draw the record, which shall not wait for it.
  useEffect(() => {
    if (!covered) return
    let timer: ReturnType<typeof setTimeout>
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => setRecordIsSeen(true))
    })
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      setRecordIsSeen(false)
    }
  }, [covered])

  useLayoutEffect(() => {
    // Whoever has gone elsewhere meanwhile keeps the focus there.
    if (!covered && isFocusLost()) focused.current?.focus({ preventScroll: true })
  }, [covered])

  return (
    <>
      <Activity mode={hidden ? 'hidden' : 'visible'}>
        <div
          className={styles.below}
          inert={covered && recordIsSeen}
          aria-hidden={covered || undefined}
          onFocus={({ target, currentTarget }) => {
            // Not what a layer of the page holds: that is gone with the layer.
            if (currentTarget.contains(target)) focused.current = target
          }}
        >
          {below}
        </div>
      </Activity>
      {record}
    </>
  )
}
