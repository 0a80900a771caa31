const CURRENCIES: Record<string, string> = {
  AED: 'dirhams',
  EUR: 'euros',
  GBP: 'pounds',
  OMR: 'rials',
  USD: 'dollars',
}

/** "USD 9,840.50" as one says it: nobody names the cents. */
const amountsInWords = (text: string): string =>
  text.replace(/\b([A-Z]{3}) (\d+(?:,\d{3})*(?:\.\d+)?)/g, (_, code: string, figure: string) => {
    const rounded = Math.round(Number(figure.replaceAll(',', ''))).toLocaleString('en-US')
    return `${rounded} ${CURRENCIES[code] ?? code}`
  })

/** The first sentences of an answer, as one would say them: without tables and marks. */
const firstSentences = (body: string): string[] => {
  const prose = body
    .split('\n')
    .filter(line => !line.startsWith('|') && !line.startsWith('```'))
    // A heading leads into what stands below it.
    .map(line => line.replace(/^#+ .*/, '$&:'))
    .join(' ')
    .replace(/\\(.)/g, '$1')
    .replace(/[*_`#]+/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  const sentences = prose.match(/[^.!?]+(?:[.!?](?!\s|$)[^.!?]*)*[.!?]?/g) ?? [prose]
  return sentences.slice(0, 3)
}

const ONLY_TABLE = 'This answer holds only a table.'

export const spoken = (body: string): string => firstSentences(body).join('').trim() || ONLY_TABLE

/** The same one by one, for a conversation. */
export const sentencesOf = (body: string): string[] => {
  const sentences = firstSentences(body)
    .map(sentence => amountsInWords(sentence).trim())
    // What a colon announces stands in the table below.
    .filter(sentence => sentence !== '' && !sentence.endsWith(':'))
  return sentences.length > 0 ? sentences : [ONLY_TABLE]
}
