// The blocks of a reply, each with the lines that it was made of: the same lines make the same block, so that a reply
// that grows draws only its last one anew.

export type Block =
  | { kind: 'paragraph' | 'code' | 'rule' | 'table' | 'bullets' | 'numbers'; text: string }
  | { kind: 'heading'; text: string; level: number }

const FENCE = /^\s*```/
const RULE = /^\s*(-{3,}|\*{3,}|_{3,})\s*$/
const HEADING = /^(#{1,6})\s+(.*)$/s
const ITEMS = { bullets: /^\s*[-*+]\s+(\S.*)$/s, numbers: /^\s*\d+[.)]\s+(\S.*)$/s }
/** A last line that may still become a heading, a list or a fence. */
const BEGUN = /^\s*(#{1,6}|[-*+]|\d+[.)]|`{1,2})\s*$/
const FENCE_BEGUN = /^\s*`{1,2}\s*$/

export const isTableRow = (line: string): boolean => {
  const row = line.trim()
  return row.startsWith('|') && row.endsWith('|')
}

export const isTableRule = (line: string): boolean => {
  const row = line.trim()
  return row.length > 2 && isTableRow(row) && isPartialRule(row) && row.includes('-')
}

const isPartialRule = (line: string) => /^\|[\s:|-]*$/.test(line.trim())

export const cells = (line: string): string[] =>
  line
    .trim()
    .replace(/^\|/, '')
    .replace(/\|$/, '')
    .split('|')
    .map(cell => cell.trim())

export const blocks = (text: string, streaming = false): Block[] => {
  const lines = text.replace(/\r\n?/g, '\n').split('\n')
  const found: Block[] = []
  let paragraph: string[] = []
  const add = (block: Block) => {
    endParagraph()
    found.push(block)
  }
  const endParagraph = () => {
    if (paragraph.length > 0) found.push({ kind: 'paragraph', text: paragraph.join('\n') })
    paragraph = []
  }
  /** The lines from here on that belong together. */
  const linesWhile = (start: number, belongs: (line: string) => boolean): string[] => {
    let end = start
    while (end < lines.length && belongs(lines[end] ?? '')) end++
    return lines.slice(start, end)
  }

  const isRow = (line: string) => (streaming ? line.trimStart().startsWith('|') : isTableRow(line))
  const isRule = (line: string) => isTableRule(line) || (streaming && isPartialRule(line))
  const beginsTable = (at: number) => isRow(lines[at] ?? '') && (streaming || isTableRule(lines[at + 1] ?? ''))

  /** Reads the block that begins with this line; the answer is the line after it. */
  const read = (at: number): number => {
    const line = lines[at] ?? ''
    const isLast = at === lines.length - 1
    if (FENCE.test(line)) {
      const code = linesWhile(at + 1, next => !FENCE.test(next))
      const end = at + 1 + code.length
      if (streaming && end === lines.length && FENCE_BEGUN.test(code.at(-1) ?? '')) code.pop()
      add({ kind: 'code', text: code.join('\n') })
      return end + 1
    }
    if (line.trim() === '') {
      endParagraph()
      return at + 1
    }
    if (streaming && isLast && BEGUN.test(line)) return at + 1
    if (RULE.test(line)) {
      add({ kind: 'rule', text: '' })
      return at + 1
    }
    const [, marks, title] = HEADING.exec(line) ?? []
    if (marks !== undefined && title !== undefined) {
      add({ kind: 'heading', text: title, level: marks.length })
      return at + 1
    }
    if (beginsTable(at)) {
      const rows = linesWhile(at + 1, isRow)
      add({ kind: 'table', text: [line, ...rows.filter(row => !isRule(row))].join('\n') })
      return at + 1 + rows.length
    }
    for (const kind of ['bullets', 'numbers'] as const) {
      const items = linesWhile(at, next => ITEMS[kind].test(next))
      if (items.length === 0) continue
      add({ kind, text: items.map(item => ITEMS[kind].exec(item)?.[1]).join('\n') })
      return at + items.length
    }
    paragraph.push(line)
    return at + 1
  }

  let at = 0
  while (at < lines.length) at = read(at)
  endParagraph()
  return found
}
