/** The address as it may be handed to the system; fails for every kind but web and mail. */
export const readOpenable = (url: string): string => {
  const address = URL.canParse(url) ? new URL(url) : null
  if (!address || !['https:', 'http:', 'mailto:'].includes(address.protocol)) {
    throw new Error('Only web and mail addresses can be opened.')
  }
  return address.href
}
