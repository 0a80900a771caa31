import { type HTMLAttributes, useLayoutEffect, useRef } from 'react'

const APPLICATION = 'Orvanta'

/** What a page is called: its one heading of the first level. The window bears the name too. */
export const PageTitle = ({
  arrive = false,
  ...rest
}: HTMLAttributes<HTMLHeadingElement> & {
  /** A page without a field takes the focus here, so that it is read out and the keyboard begins at its top. */
  arrive?: boolean
}) => {
  const heading = useRef<HTMLHeadingElement>(null)
  useLayoutEffect(() => {
    document.title = `${heading.current?.textContent} – ${APPLICATION}`
    return () => {
      document.title = APPLICATION
    }
  })
  useLayoutEffect(() => {
    if (arrive) heading.current?.focus()
  }, [arrive])
  return <h1 ref={heading} tabIndex={arrive ? -1 : undefined} {...rest} />
}
