/** The first sentences of an answer, as one would say them: without tables and marks. */
export const spoken = (body: string): string => {
  const prose = body
    .split('\n')
    .filter(line => !line.startsWith('|') && !line.startsWith('```'))
    .join(' ')
    .replace(/\\(.)/g, '$1')
    .replace(/[*_`#]+/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  const sentences = prose.match(/[^.!?]+(?:[.!?](?!\s|$)[^.!?]*)*[.!?]?/g) ?? [prose]
  return sentences.slice(0, 3).join('').trim() || 'This answer holds only a table.'
}
