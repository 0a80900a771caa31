import { classes } from '../../kit/index.ts'
import { isWithin, Link, type LinkProps, normalizePath, useLocation } from '../../shell/index.ts'
import styles from './sidebar.module.css'

export interface PathScope {
  to: string
  /** Only the very path counts, not what lies below it. */
  end?: boolean
  /** Where the link counts as the current one, when that is more than its target. */
  match?: string
  exclude?: string
}

export const isActivePath = (path: string, { to, end = false, match = to, exclude }: PathScope): boolean => {
  const scope = normalizePath(match)
  if (exclude !== undefined && isWithin(path, normalizePath(exclude))) return false
  return end || scope === '/' ? path === scope : isWithin(path, scope)
}

/** A link that knows whether it leads to where the user is. */
export const NavLink = ({ to, end, match, exclude, className, ...rest }: PathScope & LinkProps) => {
  const active = isActivePath(useLocation().pathname, { to, end, match, exclude })
  return (
    <Link
      {...rest}
      to={to}
      aria-current={active ? 'page' : undefined}
      className={classes(className, active && styles.active)}
    />
  )
}
