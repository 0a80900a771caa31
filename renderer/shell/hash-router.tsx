import { type AnchorHTMLAttributes, type MouseEvent, type Ref, useSyncExternalStore } from 'react'

const watchers = new Set<() => void>()
const tell = () => {
  for (const watcher of watchers) watcher()
}

const watch = (watcher: () => void) => {
  if (watchers.size === 0) window.addEventListener('hashchange', tell)
  watchers.add(watcher)
  return () => {
    watchers.delete(watcher)
    if (watchers.size === 0) window.removeEventListener('hashchange', tell)
  }
}

/** The path that a location hash or a link names; whatever is no path of this application is "/". */
export const normalizePath = (value: string): string => {
  const path = value.replace(/^#/, '').replace(/[?#].*$/s, '')
  if (!path.startsWith('/') || path.startsWith('//') || path.includes('\\')) return '/'
  return path.replace(/\/+$/, '') || '/'
}

export const pathname = (): string => normalizePath(window.location.hash)

/** Shows another path; with `replace`, the way back skips the present one. */
export const navigate = (path: string, { replace = false }: { replace?: boolean } = {}): void => {
  if (replace) window.history.replaceState(window.history.state, '', `#${path}`)
  else window.location.hash = path
  // The browser reports the change only later, or not at all when the entry was replaced.
  tell()
}

export const useNavigate = () => navigate

export const useLocation = (): { pathname: string } => ({ pathname: useSyncExternalStore(watch, pathname) })

export interface LinkProps extends Omit<AnchorHTMLAttributes<HTMLAnchorElement>, 'href'> {
  to: string
  ref?: Ref<HTMLAnchorElement>
}

export const Link = ({ to, onClick, children, ...rest }: LinkProps) => {
  // There is only this window: a click with a modifier key stays in it too.
  const follow = (event: MouseEvent<HTMLAnchorElement>) => {
    onClick?.(event)
    if (event.defaultPrevented) return
    event.preventDefault()
    navigate(to)
  }
  return (
    <a {...rest} href={`#${to}`} onClick={follow}>
      {children}
    </a>
  )
}
