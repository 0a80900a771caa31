/**
 * Builds the https link to a document, turning a type such as "Sales Invoice" into `sales-invoice`
 * and throwing when the site isn't https or the slug has other characters.
 */
export interface NativeDocument {
  doctype: string
  name: string
}

/** Where a document stands in the workspace's own application. */
export const nativeDocumentUrl = (siteUrl: string, { doctype, name }: NativeDocument): string => {
  const slug = doctype.toLowerCase().replaceAll(' ', '-')
  const { origin, protocol } = new URL(siteUrl)
  if (protocol !== 'https:' || !/^[a-z0-9][a-z0-9_-]{0,139}$/.test(slug))
    throw new Error('Open this document from the native application.')
  return `${origin}/app/${slug}/${encodeURIComponent(name)}`
}
