// Where the marks of one text end. Each text is searched in linear time, whatever it holds: a search that has found
// nothing is never made again.

const isBlank = (character: string | undefined) => character === undefined || /\s/.test(character)
const endsInWord = (text: string) => /[\p{L}\p{N}]$/u.test(text)
const beginsWithWord = (text: string) => /^[\p{L}\p{N}]/u.test(text)

/** -1 when there is none. */
export const findUnescaped = (text: string, marker: string, start: number): number => {
  for (let at = start; at < text.length; at += text[at] === '\\' ? 2 : 1) if (text[at] === marker) return at
  return -1
}

/** From the place behind each "(" to its ")". */
export const linkEnds = (text: string): Map<number, number> => {
  const ends = new Map<number, number>()
  const open: number[] = []
  for (let at = 0; at < text.length; at += text[at] === '\\' ? 2 : 1) {
    if (text[at] === '(') open.push(at + 1)
    const start = text[at] === ')' ? open.pop() : undefined
    if (start !== undefined) ends.set(start, at)
  }
  return ends
}

export class Marks {
  /** For each place the end of the run of equal characters that it stands in. */
  private readonly runEnds: Int32Array
  /** For each place the longest run of backticks from there on. */
  private readonly longestTicks: Int32Array
  /** The place from which no end of an emphasis was found. */
  private readonly unclosed = new Map<string, number>()
  private bracket = 0
  private targets: Map<number, number> | null = null

  constructor(private readonly text: string) {
    this.runEnds = new Int32Array(text.length + 1)
    this.longestTicks = new Int32Array(text.length + 1)
    for (let at = text.length - 1; at >= 0; at--) {
      const end = text[at] === text[at + 1] ? this.runEnd(at + 1) : at + 1
      const ticks = text[at] === '`' ? end - at : 0
      this.runEnds[at] = end
      this.longestTicks[at] = Math.max(ticks, this.longestTicks[at + 1] ?? 0)
    }
  }

  runEnd(at: number): number {
    return this.runEnds[at] ?? this.text.length
  }

  /** Where as many backticks follow each other again; -1 when they don't. */
  codeEnd(start: number, ticks: number): number {
    if ((this.longestTicks[start] ?? 0) < ticks) return -1
    let at = start
    while (this.text[at] !== '`' || this.runEnd(at) - at < ticks) at = this.runEnd(at)
    return at
  }

  /** The "]" for a label that begins here. */
  labelEnd(start: number): number {
    if (this.bracket !== -1 && this.bracket < start) this.bracket = findUnescaped(this.text, ']', start)
    return this.bracket
  }

  /** The ")" for a link's target that begins here. */
  targetEnd(start: number): number | undefined {
    this.targets ??= linkEnds(this.text)
    return this.targets.get(start)
  }

  emphasisEnd(marker: string, start: number): number {
    if (start >= (this.unclosed.get(marker) ?? Number.POSITIVE_INFINITY)) return -1
    let at = start
    while (at < this.text.length) {
      const end = this.runEnd(at)
      if (this.text[at] === '\\') at += 2
      else if (this.text[at] === '`') {
        const close = this.codeEnd(end, end - at)
        at = close === -1 ? at + 1 : close + end - at
      } else if (this.text[at] === marker[0]) {
        if (end - at >= marker.length && at > start && !isBlank(this.text[at - 1])) return end - marker.length
        at = end
      } else at++
    }
    this.unclosed.set(marker, start)
    return -1
  }

  mayOpen(marker: string, at: number): boolean {
    const { text } = this
    const next = at + marker.length
    if (isBlank(text[next])) return false
    if (marker[0] === '_')
      return !(endsInWord(text.slice(Math.max(0, at - 2), at)) && beginsWithWord(text.slice(next, next + 2)))
    // 3*4*5 is a product.
    return marker !== '*' || !(/\d/.test(text[at - 1] ?? '') && /\d/.test(text[next] ?? ''))
  }
}
