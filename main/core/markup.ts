const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' }

/** For text and attributes of HTML, and of the markup in which Windows takes its notifications. */
export const escapeXml = (text: string): string => text.replace(/[&<>"']/g, character => entities[character] ?? '')
