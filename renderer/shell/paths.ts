// How ids stand in the paths of the screens, and which paths lie within others.

/** An id as one segment of a path; empty for a text that breaks off within a character, which can be no id. */
export const pathSegment = (id: string): string => {
  try {
    return encodeURIComponent(id)
  } catch {
    return ''
  }
}

/** The id that a segment stands for; null when it cannot be read. */
export const idOfSegment = (segment: string): string | null => {
  try {
    return decodeURIComponent(segment)
  } catch {
    return null
  }
}

export const isWithin = (path: string, scope: string): boolean => path === scope || path.startsWith(`${scope}/`)
