/*
 * Checks how replies are drawn, and how long reading them takes. Most cases render `RichText` and
 * compare the markup, first for finished text, then for text that is still streaming, where half a
 * mark must not show. The last group skips rendering and runs `blocks` and `inline` directly on
 * long inputs, so that a search whose cost grows with the square of the length would be noticed.
 */
import { cleanup, render } from '@testing-library/react'
import { afterEach, describe, expect, it } from 'vitest'
import { blocks } from './blocks.ts'
import { inline } from './inline.ts'
import { RichText } from './rich-text.tsx'

// Takes the rendered trees out of the document, so that no test leaves its own behind for the
// next.
afterEach(cleanup)

/** What is drawn, without the attributes that only serve the looks. */
const drawn = (text: unknown, streaming = false) => {
  const { container } = render(<RichText text={text} streaming={streaming} />)
  // The root element itself is left out, and classes and tab stops are removed, so the expected
  // markup holds structure and content only.
  return (container.firstElementChild?.innerHTML ?? '').replace(/ (class|tabindex)="[^"]*"/g, '')
}
const link = (address: string, label: string) => `<a href="${address}" target="_blank" rel="noreferrer">${label}</a>`

describe('blocks', () => {
  // Each row holds a name, the text and its markup. `* * *` becomes a list item, because a rule
  // needs its three characters without spaces between them.
  it.each([
    ['nothing', undefined, ''],
    ['headings', '# A #\n#b\n####### c\n # d', '<h2>A #</h2><p>#b<br>####### c<br> # d</p>'],
    ['paragraphs', 'a\r\nb\n\n \nc', '<p>a<br>b</p><p>c</p>'],
    ['rules', 'a\n---\n***\n* * *', '<p>a</p><hr><hr><ul><li>* *</li></ul>'],
    ['code', '```sql\n**a**\n  <b>\n ```\nc', '<pre><code>**a**\n  &lt;b&gt;</code></pre><p>c</p>'],
    ['code without an end', '```\na\n\nb', '<pre><code>a\n\nb</code></pre>'],
    [
      'lists',
      '- a\n* b\n5. c\n6) d\n  + e',
      '<ul><li>a</li><li>b</li></ul><ol><li>c</li><li>d</li></ol><ul><li>e</li></ul>',
    ],
    ['rows that are no table', '|a|\n|b|', '<p>|a|<br>|b|</p>'],
    [
      'a table',
      '| A | B |\n|:--|--:|\n| x | *y* | z |\n|---|\n| v |\n| w',
      '<div><table><thead><tr><th>A</th><th>B</th></tr></thead><tbody><tr><td>x</td><td><em>y</em></td><td>z</td></tr>' +
        '<tr><td>v</td></tr></tbody></table></div><p>| w</p>',
    ],
  ])('reads %s', (_, text, html) => expect(drawn(text)).toBe(html))

  it('sets columns of figures to the right, their currency stepping back', () => {
    // The first column has "x 1", which is no figure, and stays as it is. The second has an empty
    // cell in its last row and still goes to the right.
    const { container } = render(<RichText text={'|a|b|c|\n|-|-|-|\n|x 1|USD 9,840.00|34|\n|5||9|'} />)
    const [first, second, third] = container.querySelectorAll('th')
    expect(first?.className).toBe('')
    expect(second?.className).not.toBe('')
    expect(third?.className).not.toBe('')
    expect(container.querySelectorAll('td')[1]?.textContent).toBe('USD 9,840.00')
  })

  it('leaves a column of figures where it is while the next one is being written', () => {
    const look = (text: string, streaming: boolean) => {
      const { container } = render(<RichText text={`|a|b|\n|-|-|\n|x|USD 9.00|\n|y|${text}`} streaming={streaming} />)
      // With two columns, cell 3 is the second one of the second row, the one being written. The
      // header's class tells whether the column is set to the right.
      return [container.querySelectorAll('th')[1]?.className !== '', container.querySelectorAll('td')[3]?.textContent]
    }
    // "US" may still grow into an amount, so the column keeps its place; the finished "none" takes
    // it away.
    expect([look('US', true), look('none|', false)]).toEqual([
      [true, 'US'],
      [false, 'none'],
    ])
  })
})

describe('within a line', () => {
  // A dot is put before each text, so that it is read as a paragraph: `* a* b *` alone would be a
  // list item.
  it.each([
    ['3*4*5 snake_case_name', '3*4*5 snake_case_name'],
    ['**a** ***b*** __c d__ *e*', '<strong>a</strong> <strong><em>b</em></strong> <strong>c d</strong> <em>e</em>'],
    ['**a *b* c**', '<strong>a <em>b</em> c</strong>'],
    ['*a `*` b* c*', '<em>a <code>*</code> b</em> c*'],
    ['* a* b *', '* a* b *'],
    ['``a`b`` ``abc`', '<code>a`b</code> `<code>abc</code>'],
    ['\\*a\\* \\a', '*a* \\a'],
    ['<img src=x onerror=alert(1)> &amp;', '&lt;img src=x onerror=alert(1)&gt; &amp;amp;'],
    ['[**a**](https://a.test/(b)c) d', `${link('https://a.test/(b)c', '<strong>a</strong>')} d`],
    ['[a](HTTP://a.test)', link('HTTP://a.test', 'a')],
    [
      '[a](javascript:alert(1)) [b](https://a b) [c](https://) [d]( https://e)',
      '<span>a</span> <span>b</span> <span>c</span> <span>d</span>',
    ],
    ['![a](https://a.test/x.png)', '<span>a</span>'],
    ['[a [b]](https://a.test)', '[a [b]](https://a.test)'],
    ['https://a.test <https://a.test> [a][b]', 'https://a.test &lt;https://a.test&gt; [a][b]'],
  ])('reads %s', (text, html) => expect(drawn(`.${text}`)).toBe(`<p>.${html}</p>`))

  it('takes what is nested deeper than 16 levels as it is', () => {
    const { container } = render(<RichText text={'*a '.repeat(20)} streaming />)
    // Depths 0 to 16 each open one emphasis, 17 in all, and the last three of the 20 pieces keep
    // their stars.
    expect(container.querySelectorAll('em')).toHaveLength(17)
    expect(container.textContent).toBe(`${'a '.repeat(17)}*a *a *a `)
  })
})

describe('while more is coming', () => {
  // Each text stops where a stream might pause. Marks that are still open are drawn as if closed,
  // and a last line holding only a list mark is left out.
  it.each([
    ['a **', '<p>a </p>'],
    ['a **b', '<p>a <strong>b</strong></p>'],
    ['a **b*', '<p>a <strong>b</strong></p>'],
    ['a `b *c', '<p>a <code>b *c</code></p>'],
    ['a [b', '<p>a <span>b</span></p>'],
    ['a [b](https://c.te', '<p>a <span>b</span></p>'],
    ['a\\', '<p>a</p>'],
    ['a\n-', '<p>a</p>'],
    ['- a\n- ', '<ul><li>a</li></ul>'],
    ['1. a\n2.', '<ol><li>a</li></ol>'],
    ['| a | b', '<div><table><thead><tr><th>a</th><th>b</th></tr></thead><tbody></tbody></table></div>'],
    ['| a |\n|--', '<div><table><thead><tr><th>a</th></tr></thead><tbody></tbody></table></div>'],
    ['```\na\n``', '<pre><code>a</code></pre>'],
  ])('shows no half mark of %j', (text, html) => expect(drawn(text, true)).toBe(html))
})

// Far below a second; far above the limit when a search begins anew at every character. What counts is the time that the
// processor worked for this: on a busy computer most of the rest is waiting.
const MOST_MS = 10_000
/**
 * `cpuUsage` counts in microseconds, so this gives milliseconds.
 */
const workedMs = (since: NodeJS.CpuUsage) => process.cpuUsage(since).user / 1_000
const LENGTH = 100_000
/**
 * Runs of 440 backticks down to 1, each with a space behind it: 97,460 characters. Within this
 * piece no run is followed by one long enough to close it, so a search for each would go to the
 * end.
 */
const growing = Array.from({ length: 440 }, (_, size) => `${'`'.repeat(440 - size)} `).join('')
it.each([
  '*',
  '_',
  '`',
  '[',
  '](',
  '[a](',
  '(',
  '\\',
  '!',
  '|',
  '-',
  '#',
  ' ',
  '\n',
  'a*',
  '*a ',
  '**a *b ',
  '_a ',
  '`a',
  '[a]',
  '*`',
  '[*a](b ',
  '|\n',
  '|-\n',
  '- a\n',
  '1. ',
  '```\n',
  '\\*',
  '***a **b *c ',
  growing,
])(
  'reads 100,000 characters of %j at once',
  piece => {
    // Repeated past the length and then cut, so every piece gives exactly 100,000 characters.
    const repeated = piece.repeat(Math.ceil(LENGTH / piece.length)).slice(0, LENGTH)
    // The same text in four places: alone, with a letter behind it, in a table's head and below
    // it, and its second half before 50,000 characters of plain words.
    const texts = [
      repeated,
      `${repeated}x`,
      `|${repeated}\n|-|\n${repeated}`,
      `${repeated.slice(LENGTH / 2)} ${'a '.repeat(LENGTH / 4)}`,
    ]
    // Taken after the texts are built, so that only the reading is measured.
    const start = process.cpuUsage()
    for (const text of texts) {
      for (const streaming of [false, true]) {
        for (const block of blocks(text, streaming)) for (const line of block.text.split('\n')) inline(line, streaming)
      }
    }
    expect(workedMs(start)).toBeLessThan(MOST_MS)
  },
  120_000,
)
