// How a person or a business is named where there may be nothing to name them by.

import { trimmed } from '../../shared/plain-checks.ts'

export const NO_NAME = 'Unnamed'

/** The first character, which may be more than one unit long. */
const first = (text: string) => [...text][0] ?? ''

export const displayName = (value: unknown, fallback: string = NO_NAME): string => trimmed(value) || fallback

export const initialFrom = (value: unknown): string => first(trimmed(value)).toUpperCase() || '?'

export const initialsFrom = (value: unknown, fallback = 'OV'): string =>
  trimmed(value).split(/\s+/).slice(0, 2).map(first).join('').toUpperCase() || fallback

/** The address of a person's or a product's picture, if it is one that may be shown. */
export const avatarUrl = (avatar: string | undefined, siteUrl: string | undefined): string => {
  if (!avatar) return ''
  if (/^data:image\//i.test(avatar)) return avatar
  const url = URL.parse(avatar, siteUrl || undefined)
  return url?.protocol === 'https:' ? url.href : ''
}
