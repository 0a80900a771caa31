// Turns the small Markdown of a reply into sentences that sound as if someone read them aloud.

import { VOICE_SPEECH_MAX_CHARS } from '../../shared/voice.ts'

const numberWords: Record<string, string> = { k: 'thousand', m: 'million', bn: 'billion', b: 'billion' }

/** Each rule sees what those before it have left. Those that look for an end don't look far, or a long reply of
 * beginnings alone would take seconds. */
const inlineRules: readonly (readonly [RegExp, string | ((...groups: string[]) => string)])[] = [
  // Pictures, links and addresses.
  [/!\[[^\]]{0,1000}\]\([^)]{0,2000}\)/g, ''],
  [/\[([^\]]{1,1000})\]\([^)\s]{1,2000}\)/g, '$1'],
  [/<https?:\/\/[^>\s]{0,2000}>/g, ''],
  [/https?:\/\/\S+/g, 'a link in the chat'],
  // Code and emphasis.
  [/`([^`]+)`/g, '$1'],
  [/\*\*([^*]+)\*\*/g, '$1'],
  [/__([^_]+)__/g, '$1'],
  [/(^|[^*\w])\*([^*\n]+)\*/g, '$1$2'],
  [/(^|[^_\w])_([^_\n]+)_/g, '$1$2'],
  [/~~([^~]+)~~/g, '$1'],
  // Amounts as 5k, parts as 20%.
  [
    /\b(\d[\d,]{0,40}(?:\.\d+)?)\s?(k|m|bn|b)\b/gi,
    (_, amount = '', suffix = '') => `${amount} ${numberWords[suffix.toLowerCase()]}`,
  ],
  [/(\d)\s?%/g, '$1 percent'],
  [/\s?&\s?/g, ' and '],
  // Marks that are left stand for nothing that can be said.
  [/[#*_>]+/g, ' '],
  [/\s+/g, ' '],
]

export const speakInline = (line: string): string =>
  inlineRules.reduce((text, [pattern, spoken]) => text.replace(pattern, spoken as string), line).trim()

/** A heading or a list item is a sentence of its own. */
export const withStop = (text: string): string => (/[.!?…:]$/.test(text) ? text : `${text}.`)

const oneSpaced = (text: string): string => text.replace(/\s+/g, ' ').trim()

const isSeparator = (cells: readonly string[]): boolean =>
  cells.every(cell => cell === '' || /^:?-{2,}:?$/.test(cell.replace(/\s/g, '')))

class SpokenReply {
  readonly sentences: string[] = []
  private paragraph: string[] = []
  private code: string[] | null = null
  private table: { header: string[] | null; rows: number } | null = null

  read(line: string): void {
    const text = line.trim()
    if (/^(```|~~~)/.test(text)) this.fence()
    else if (this.code) this.code.push(line)
    else if (text.length > 1 && text.startsWith('|') && text.endsWith('|')) this.row(text)
    else this.prose(text)
  }

  end(): void {
    if (this.code) this.fence()
    this.flush()
  }

  private say(sentence: string): void {
    if (sentence !== '') this.sentences.push(withStop(sentence))
  }

  private flush(): void {
    this.say(speakInline(this.paragraph.join(' ')))
    this.paragraph = []
  }

  private fence(): void {
    const { code } = this
    if (!code) {
      this.flush()
      this.table = null
      this.code = []
      return
    }
    const lines = code.map(oneSpaced).filter(line => line !== '')
    this.say(lines.length > 0 ? `Code block. ${lines.join('. ')}` : 'Empty code block.')
    this.code = null
  }

  private row(text: string): void {
    if (!this.table) this.flush()
    this.table ??= { header: null, rows: 0 }
    const { table } = this
    const cells = text.slice(1, -1).split('|').map(speakInline)
    if (isSeparator(cells)) return
    if (!table.header) {
      table.header = cells
      this.sentences.push(`Table with columns ${cells.filter(cell => cell !== '').join(', ')}.`)
      return
    }
    const { header } = table
    const spoken = cells.map((cell, column) => `${header[column] ?? ''} ${cell || 'blank'}`.trim())
    this.say(`Row ${++table.rows}: ${spoken.join(', ')}`)
  }

  private prose(text: string): void {
    this.table = null
    const isRule = /^([-*_]\s*){3,}$/.test(text)
    if (text === '' || isRule) {
      this.flush()
      return
    }
    const heading = /^#{1,6}\s+(.+)$/.exec(text)?.[1]
    const item = /^(?:[-*+]|\d+[.)])\s+(.+)$/.exec(text)?.[1]?.replace(/^\[[ xX]\]\s*/, '')
    const own = heading ?? item
    if (own === undefined) {
      this.paragraph.push(text.replace(/^>\s?/, ''))
      return
    }
    this.flush()
    this.say(speakInline(own))
  }
}

/** Pieces that the speech engine takes, cut between words where there are any. */
export const splitSpeechChunks = (text: string): string[] => {
  const chunks: string[] = []
  let rest = oneSpaced(text)
  while (rest.length > VOICE_SPEECH_MAX_CHARS) {
    const space = rest.lastIndexOf(' ', VOICE_SPEECH_MAX_CHARS)
    let cut = space > 0 ? space : VOICE_SPEECH_MAX_CHARS
    // A character may take two places.
    if (/[\udc00-\udfff]/.test(rest.charAt(cut))) cut--
    chunks.push(rest.slice(0, cut))
    rest = rest.slice(cut).trimStart()
  }
  return rest === '' ? chunks : [...chunks, rest]
}

/** A voice has so much ready before anyone waits for it. */
const QUICK_START = /^.{20,79}[,;:](?= )/

/** Pieces to be synthesized one by one: sentences, the first of them cut at a pause when it is long. */
export const speechPieces = (text: string): string[] => {
  const sentences = new Intl.Segmenter(undefined, { granularity: 'sentence' }).segment(text)
  const [first = '', ...others] = Array.from(sentences, ({ segment }) => segment.trim())
  const start = first.length > 80 && QUICK_START.exec(first)?.[0]
  return start ? [start, first.slice(start.length).trim(), ...others] : [first, ...others]
}

/** What is said of a reply, sentence by sentence. */
export const speechTextForReadAloud = (markdown: unknown): { chunks: string[] } => {
  const reply = new SpokenReply()
  for (const line of String(markdown ?? '').split(/\r\n?|\n/)) reply.read(line)
  reply.end()
  return { chunks: reply.sentences.flatMap(splitSpeechChunks) }
}
