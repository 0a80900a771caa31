/*
 * Pins down how Markdown becomes speech, in three stages: marks within a line, the sentences of a
 * whole reply, and the cutting into pieces. The expected texts are exact, so a change in the order
 * of the inline rules or in the added full stops shows up here. The cutting tests rely on a limit
 * of 1200 characters.
 */
import { expect, it } from 'vitest'
import { speakInline, speechPieces, speechTextForReadAloud, splitSpeechChunks } from './speech-text.ts'

// `4 km` stays as it is because the suffix must end at a word boundary, while `5k` and `2 bn` are
// spelled out.
it.each([
  ['**Total:** 5k units & 20% off', 'Total: 5 thousand units and 20 percent off'],
  ['See https://vyn.test/a?b=1 for *more*', 'See a link in the chat for more'],
  ['[The **list**](https://vyn.test) <https://vyn.test>', 'The list'],
  ['![Chart](a.png)', ''],
  ['snake_case_name and _this_ `x_y`', 'snake case name and this x y'],
  ['USD 1.5M, 2 bn and 3,000.50 b; 4 km', 'USD 1.5 million, 2 billion and 3,000.50 billion; 4 km'],
  ['~~old~~ __new__ 5 * 3 > 2', 'old new 5 3 2'],
])('says %j as %j', (text, spoken) => expect(speakInline(text)).toBe(spoken))

// A blank line ends a table, so the next one has its own header and counts from row 1 again.
// Either kind of fence closes a code block, as `~~~` does here.
it.each<[string, string, string[]]>([
  [
    'a table row by row',
    '| Item | Qty |\n| --- | :--: |\n| Tea | 2 |\n| Milk | |\n\n| a | |\n| b | c |',
    [
      'Table with columns Item, Qty.',
      'Row 1: Item Tea, Qty 2.',
      'Row 2: Item Milk, Qty blank.',
      'Table with columns a.',
      'Row 1: a b, c.',
    ],
  ],
  ['code', '```js\nlet a = 1\n\n  let  b = 2\n~~~\nDone', ['Code block. let a = 1. let b = 2.', 'Done.']],
  ['code without an end', 'So:\n```\n', ['So:', 'Empty code block.']],
  [
    'headings, lists and rules',
    '### Next steps\r\n1. [x] Done\r\n- Really?\r\n* * *\r\n> quoted\r\nand more',
    ['Next steps.', 'Done.', 'Really?', 'quoted and more.'],
  ],
])('reads %s', (_, markdown, chunks) => expect(speechTextForReadAloud(markdown).chunks).toEqual(chunks))

it('reads nothing where there is nothing', () => {
  // A rule only ends the paragraph, and a picture leaves an empty text, which is not said.
  for (const nothing of [undefined, null, '', '---', '![a](b)'])
    expect(speechTextForReadAloud(nothing).chunks).toEqual([])
})

it('cuts long texts between words, and never through a character', () => {
  expect(splitSpeechChunks('a'.repeat(3000)).map(({ length }) => length)).toEqual([1200, 1200, 600])
  // The space at index 1200 is still found, so the first piece is filled to the limit.
  expect(splitSpeechChunks(`${'a'.repeat(1200)} b`)).toEqual(['a'.repeat(1200), 'b'])
  // The emoji takes places 1199 and 1200. A cut at 1200 would split it, so it moves back by one.
  expect(splitSpeechChunks(`${'a'.repeat(1199)}😀`).map(({ length }) => length)).toEqual([1199, 2])
  const words = Array.from({ length: 900 }, (_, at) => `w${at}`).join('  ')
  const chunks = splitSpeechChunks(words)
  expect(chunks.every(({ length }) => length <= 1200)).toBe(true)
  expect(chunks.join(' ')).toBe(words.replace(/ +/g, ' '))
})

// Only a first sentence of more than 80 characters is cut, at the last pause in reach. The comma
// in `3,000` is none, as no space follows it.
it.each([
  ['Sold 3.5 kg, e.g. tea. Paid? Yes!', ['Sold 3.5 kg, e.g. tea.', 'Paid?', 'Yes!']],
  [
    `Of 3,000 invoices, as of today, ${'many '.repeat(20)}are late. All are sent.`,
    ['Of 3,000 invoices, as of today,', `${'many '.repeat(20)}are late.`, 'All are sent.'],
  ],
  ['a'.repeat(100), ['a'.repeat(100)]],
])('says %j in pieces that are soon ready', (text, pieces) => expect(speechPieces(text)).toEqual(pieces))
