// A small PDF writer: text in the two Helvetica faces that every reader has, and thin lines. Pages are A4.

const WIDTH = 595
const HEIGHT = 842

/** Widths of the printable ASCII characters of Helvetica, in thousandths of the size. */
const WIDTHS = [
  278, 278, 355, 556, 556, 889, 667, 191, 333, 333, 389, 584, 278, 333, 278, 278, 556, 556, 556, 556, 556, 556, 556,
  556, 556, 556, 278, 278, 584, 584, 584, 556, 1015, 667, 667, 722, 722, 667, 611, 778, 722, 278, 500, 667, 556, 833,
  722, 778, 667, 778, 722, 667, 611, 722, 667, 944, 667, 667, 611, 278, 278, 278, 469, 556, 333, 556, 556, 500, 556,
  556, 278, 556, 556, 222, 222, 500, 222, 833, 556, 556, 556, 556, 333, 500, 278, 556, 500, 722, 500, 500, 500, 334,
  260, 334, 584,
]

/**
 * The table starts at the space, code 32, and letters outside it count as 556. "Hi" at size 10 is
 * (722 + 222) * 10 / 1000 = 9.44 wide.
 */
const widthOf = (text: string, size: number): number => {
  let sum = 0
  for (const letter of text) sum += WIDTHS[letter.charCodeAt(0) - 32] ?? 556
  return (sum * size) / 1000
}

/** The fonts know Latin-1; other letters become question marks. */
const encode = (text: string): string =>
  [...text]
    .map(letter => (letter.charCodeAt(0) < 256 && letter.length === 1 ? letter : '?'))
    .join('')
    .replace(/[\\()]/g, '\\$&')

/**
 * Collects drawing commands page by page and builds the file only in bytes(). Commands go to the
 * last page, so a page must be finished before newPage is called.
 */
export class Pdf {
  private readonly pages: string[][] = [[]]

  constructor(private readonly title: string) {}

  private draw(command: string): void {
    this.pages.at(-1)?.push(command)
  }

  newPage(): void {
    this.pages.push([])
  }

  /** `y` counts down from the top of the page. */
  text(x: number, y: number, text: string, size = 10, bold = false): void {
    // PDF measures from the bottom edge, so a y of 60 is written as 782.0.
    this.draw(`BT /F${bold ? 2 : 1} ${size} Tf ${x.toFixed(1)} ${(HEIGHT - y).toFixed(1)} Td (${encode(text)}) Tj ET`)
  }

  /** The text ends at `x`. */
  textTo(x: number, y: number, text: string, size = 10, bold = false): void {
    // The bold face runs about a sixteenth wider.
    this.text(x - widthOf(text, size) * (bold ? 1.06 : 1), y, text, size, bold)
  }

  line(x1: number, x2: number, y: number): void {
    this.draw(`0.5 w ${x1} ${HEIGHT - y} m ${x2} ${HEIGHT - y} l S`)
  }

  bytes(): Uint8Array<ArrayBuffer> {
    const objects: string[] = []
    const add = (body: string): number => objects.push(body)
    // Five fixed objects come first, then two per page: the page and its content. Pages are
    // therefore objects 6, 8, 10 and so on, and adding another fixed object means changing the 6.
    const kids = this.pages.map((_, index) => `${6 + index * 2} 0 R`).join(' ')
    add('<< /Type /Catalog /Pages 2 0 R >>')
    add(`<< /Type /Pages /Kids [${kids}] /Count ${this.pages.length} >>`)
    add('<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>')
    add('<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica-Bold /Encoding /WinAnsiEncoding >>')
    add(`<< /Title (${encode(this.title)}) >>`)
    for (const commands of this.pages) {
      const content = commands.join('\n')
      const resources = '<< /Font << /F1 3 0 R /F2 4 0 R >> >>'
      // The page becomes the next object and its content the one after. With five objects present,
      // the page is 6 and the content 7.
      const stream = objects.length + 2
      add(
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${WIDTH} ${HEIGHT}] /Resources ${resources} /Contents ${stream} 0 R >>`,
      )
      // Length must be in bytes. Counting characters is enough because encode leaves only letters
      // that take one byte each.
      add(`<< /Length ${content.length} >>\nstream\n${content}\nendstream`)
    }
    let file = '%PDF-1.4\n'
    // Each offset is taken before its object is appended, as the cross-reference table must point
    // at the object's first byte.
    const offsets = objects.map((body, index) => {
      const offset = file.length
      file += `${index + 1} 0 obj\n${body}\nendobj\n`
      return offset
    })
    const start = file.length
    // A table entry must be exactly 20 bytes, hence the padding and the space before the line
    // break.
    const table = offsets.map(offset => `${String(offset).padStart(10, '0')} 00000 n \n`).join('')
    file += `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${table}`
    file += `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R /Info 5 0 R >>\nstartxref\n${start}\n%%EOF\n`
    // One character becomes one byte, which keeps the offsets counted above valid.
    return Uint8Array.from(file, letter => letter.charCodeAt(0))
  }
}
