import quiet from '../styles/quiet.module.css'

/**
 * Says what can be seen, such as what a search has found, to those who can't see it. Each other text is read out, so it
 * stands empty until there is something to say.
 */
export const Told = ({ children }: { children: string }) => (
  <div aria-live="polite" className={quiet.quiet}>
    {children}
  </div>
)
