/** A company's proxy, as the environment names it, and what is reached without it. */
interface Proxy {
  readonly address: URL
  /** Whether a host and port ("acme.test:443") are reached directly. */
  readonly spares: RegExp
}

const literal = (text: string): string => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** A name stands for everything below it as well, with or without a dot before it. */
const spared = (entry: string): string => {
  if (entry === '*') return '.*'
  const [, name = '', port = '\\d+'] = /^(?:\*?\.)?(.*?)(?::(\d+))?$/.exec(entry) ?? []
  return `(?:.+\\.)?${literal(name)}:${port}`
}

/** By HTTPS_PROXY and NO_PROXY in either case of letters. Null: connections go straight to where they lead. */
export const readProxy = (environment: Readonly<Record<string, string | undefined>>): Proxy | null => {
  const named = (environment.HTTPS_PROXY || environment.https_proxy || '').trim()
  const address = named.includes('://') ? named : `http://${named}`
  if (named === '' || !URL.canParse(address)) return null
  const exceptions = (environment.NO_PROXY || environment.no_proxy || '').split(/[\s,]+/).filter(Boolean)
  const always = ['localhost', '127.0.0.1', '[::1]']
  return {
    address: new URL(address),
    spares: new RegExp(`^(?:${[...always, ...exceptions].map(spared).join('|')})$`, 'i'),
  }
}
