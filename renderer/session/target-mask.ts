import type { TwoFactorMethod } from '../../shared/session.ts'

export const twoFactorLabels: Record<TwoFactorMethod, string> = {
  authenticator: 'Authenticator app',
  email: 'Email',
  sms: 'Text message',
  whatsapp: 'WhatsApp',
}

/** Enough of an address or number to know it by, and no more. */
export const maskedTarget = (method: TwoFactorMethod, target: string): string => {
  const shown = target.trim()
  if (shown === '' || method === 'authenticator' || /[*•]/.test(shown)) return shown
  if (method === 'email') {
    const at = shown.lastIndexOf('@')
    const first = Array.from(shown)[0] ?? ''
    return at > 0 && at < shown.length - 1 ? `${first}***${shown.slice(at)}` : `${first}***`
  }
  let hidden = (shown.match(/\d/g)?.length ?? 0) - 4
  return shown.replace(/\d/g, digit => (hidden-- > 0 ? '•' : digit))
}

/** Seconds as minutes and seconds: 65 reads 1:05. */
export const countdown = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
