const schemes = ['https:', 'http:', 'mailto:', 'tel:']
/** Mail programs also take files of this computer from an address. */
const mailField = /^(?:to|cc|bcc|subject|body|in-reply-to)=/i

/** The address as it may be handed to the system; fails for every kind but web, mail and telephone. */
export const readOpenable = (url: string): string => {
  const address = URL.canParse(url) ? new URL(url) : null
  if (!address || !schemes.includes(address.protocol)) {
    throw new Error('Only web, mail and telephone addresses can be opened.')
  }
  if (address.protocol === 'mailto:') {
    const fields = address.search.slice(1).split('&')
    address.search = fields.filter(field => mailField.test(field)).join('&')
  }
  return address.href
}
