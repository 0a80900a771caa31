import { type HTMLAttributes, useLayoutEffect, useRef } from 'react'

const APPLICATION = 'Orvanta'

/** What a page is called: its one heading of the first level. The window bears the name too. */
export const PageTitle = (props: HTMLAttributes<HTMLHeadingElement>) => {
  const heading = useRef<HTMLHeadingElement>(null)
  useLayoutEffect(() => {
    document.title = `${heading.current?.textContent} – ${APPLICATION}`
    return () => {
      document.title = APPLICATION
    }
  })
  return <h1 ref={heading} {...props} />
}
