// What stands within one line of a reply: code, links and emphasis.

import { Marks } from './marks.ts'

/**
 * A plain string is text without marks. A label is what remains of an image, or of a link whose
 * address isn't accepted or isn't complete yet.
 */
export type Inline =
  | string
  | { kind: 'code'; text: string }
  | { kind: 'link'; address: string; content: Inline[] }
  | { kind: 'label' | 'emphasis' | 'strong' | 'strong emphasis'; content: Inline[] }

/**
 * Depths 0 to 16 are read for marks, which makes 17 levels; anything deeper stays plain text.
 */
const MAX_DEPTH = 16
const SPECIAL = /[\\`[!*_]/g
/**
 * The ASCII punctuation. Only before these does a backslash vanish: `\*` gives `*`, but `\a` stays
 * as it is.
 */
const PUNCTUATION = /[!-/:-@[-`{-~]/
const WEB_ADDRESS = /^https?:\/\/\S+$/i
/**
 * Found by the marker's length less one: `**` has length 2 and gives 'strong'.
 */
const EMPHASIS = ['emphasis', 'strong', 'strong emphasis'] as const

/** Its readers add what begins at a place and answer where to go on; null when the mark is only a character. */
class Line {
  private readonly marks: Marks
  private readonly found: Inline[] = []
  /**
   * Text gathered since the last node; it has to be flushed before another node is added, or the
   * order would be lost.
   */
  private plain = ''

  constructor(
    private readonly text: string,
    private readonly streaming: boolean,
    private readonly depth: number,
  ) {
    this.marks = new Marks(text)
  }

  read(): Inline[] {
    const { text } = this
    let at = 0
    while (at < text.length) {
      // All lines share this one expression, and reading nested content moves its `lastIndex`, so
      // the place is set before each search.
      SPECIAL.lastIndex = at
      const next = SPECIAL.exec(text)?.index ?? text.length
      this.plain += text.slice(at, next)
      const after = next < text.length ? this.readMark(next) : next
      // A mark that opens nothing is kept as a character, and reading goes on right behind it.
      if (after === null) this.plain += text[next]
      at = after ?? next + 1
    }
    this.endPlain()
    return this.found
  }

  private readMark(at: number): number | null {
    switch (this.text[at]) {
      case '\\':
        return this.readEscape(at)
      case '`':
        return this.readCode(at)
      case '[':
      case '!':
        return this.readLink(at)
      default:
        return this.readEmphasis(at)
    }
  }

  private readEscape(at: number): number | null {
    const next = this.text[at + 1]
    // While streaming, a backslash at the very end is held back, as the character that it escapes
    // may still come.
    if (next === undefined) return this.streaming ? at + 1 : null
    if (!PUNCTUATION.test(next)) return null
    this.plain += next
    return at + 2
  }

  private readCode(at: number): number | null {
    const { text, marks } = this
    const start = marks.runEnd(at)
    const close = marks.codeEnd(start, start - at)
    if (close === -1 && !this.streaming) return null
    const code = text.slice(start, close === -1 ? text.length : close)
    if (code !== '') this.add({ kind: 'code', text: code })
    // The closing run is as long as the opening one. For "``a`b``" the code starts at 2 and closes
    // at 5, so reading goes on at 5 + 2 - 0 = 7.
    return close === -1 ? text.length : close + start - at
  }

  /** Only an address of the web becomes a link; of everything else the label stays. */
  private readLink(at: number): number | null {
    const { text, marks } = this
    const isImage = text[at] === '!'
    const start = at + (isImage ? 2 : 1)
    // An exclamation mark without a bracket behind it is plain text.
    if (text[start - 1] !== '[') return null
    const close = marks.labelEnd(start)
    const hasTarget = close !== -1 && text[close + 1] === '('
    const targetEnd = hasTarget ? marks.targetEnd(close + 2) : undefined
    if (targetEnd !== undefined) {
      const address = text.slice(close + 2, targetEnd)
      const content = this.deeper(start, close)
      this.add(!isImage && WEB_ADDRESS.test(address) ? { kind: 'link', address, content } : { kind: 'label', content })
      return targetEnd + 1
    }
    // Half written means no "]" yet, "]" as the last character, or an open target. "[a] b" is none
    // of these, so its bracket stays text.
    const isHalfWritten = close === -1 || close + 1 === text.length || hasTarget
    if (!this.streaming || !isHalfWritten) return null
    // Without a "]" the content is itself cut off and is read as streaming; a closed label is
    // complete.
    const content = close === -1 ? this.deeper(start, text.length, true) : this.deeper(start, close)
    this.add({ kind: 'label', content })
    return text.length
  }

  private readEmphasis(at: number): number | null {
    const { text, marks } = this
    const run = marks.runEnd(at)
    // Takes three characters at most: of `****a` the first three are tried as the marker.
    const marker = text.slice(at, Math.min(run, at + 3))
    const kind = EMPHASIS[marker.length - 1] ?? 'emphasis'
    // A run at the very end of streaming text may still open something, so it is swallowed rather
    // than shown.
    if (!marks.mayOpen(marker, at)) return this.streaming && run === text.length ? run : null
    const start = at + marker.length
    const close = marks.emphasisEnd(marker, start)
    if (close !== -1) {
      this.add({ kind, content: this.deeper(start, close) })
      return close + marker.length
    }
    if (!this.streaming) return null
    let end = text.length
    // Drops a closing marker that has only half arrived: "**b*" shows a strong "b" without the
    // star.
    while (end > start && text[end - 1] === marker[0]) end--
    this.add({ kind, content: this.deeper(start, end, true) })
    return text.length
  }

  private deeper(start: number, end: number, streaming = false): Inline[] {
    return inline(this.text.slice(start, end), streaming, this.depth + 1)
  }

  private add(node: Inline): void {
    this.endPlain()
    this.found.push(node)
  }

  private endPlain(): void {
    if (this.plain !== '') this.found.push(this.plain)
    this.plain = ''
  }
}

/**
 * One line, cell, item or heading. While `streaming` more of it may come: what is half written shows as it will look,
 * and no mark stands there for a moment only.
 */
export const inline = (text: string, streaming = false, depth = 0): Inline[] => {
  if (depth <= MAX_DEPTH && text.search(SPECIAL) !== -1) return new Line(text, streaming, depth).read()
  return text === '' ? [] : [text]
}
