/*
 * Parts large made-up texts and looks at the pieces. Some tests go through `textsOf`, which keeps
 * only the text of what `splitMarkdown` returns. The last one hands the result of one `partText`
 * call to the next as the earlier text, since keys can only be kept that way.
 */
import { expect, test } from 'vitest'
import { partText } from './partText.ts'
import { splitMarkdown } from './splitMarkdown.ts'

const textsOf = (markdown: string) => splitMarkdown(markdown).map(({ text }) => text)
const lines = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index)).join('\n')

test.each([
  { name: 'prose', text: lines(900, (index) => (index % 3 ? `Sentence ${index}.` : '')) },
  { name: 'one endless line', text: 'word '.repeat(4000) },
  { name: 'a word without end', text: '😀'.repeat(8000) },
  { name: 'one list', text: lines(900, (index) => `${index + 1}. item\n   - below it`) },
])('$name is parted without a loss', ({ text }) => {
  // The emoji case has 16,000 code units of weight 1, which gives pieces of 6000, 6000 and 4000.
  // The list joins without a loss because its pieces end before a numbered item; one that began
  // with an indented line would be brought out and lose spaces.
  const pieces = textsOf(text)
  expect(pieces.length).toBeGreaterThan(2)
  expect(pieces.join('')).toBe(text)
  expect(Math.max(...pieces.map((piece) => piece.length))).toBeLessThan(6001)
})

test.each([
  { name: 'code', open: '```js\n', line: 'const a = 1\n\n# no heading\n' },
  { name: 'code in a list', open: '- ```js\n', line: '  const a = 1\n\n' },
  { name: 'a table', open: '|a|b|\n|-|-|\n', line: '|1|2|\n' },
])('$name goes on in the next piece', ({ open, line }) => {
  const pieces = textsOf(open + line.repeat(2000))
  expect(pieces.length).toBeGreaterThan(2)
  // Code is opened again with its bare run of backticks, without `js`, while a table repeats its
  // whole head.
  const repeated = open.includes('```') ? '```' : open
  for (const piece of pieces) expect(piece).toContain(repeated)
})

test('what is repeated never makes much of a text', () => {
  // This head has 5009 characters, above the limit of 600, so it is not repeated. A row weighs 14,
  // so the table needs at least 47 pieces, and repeating the head would add over 230,000
  // characters to a text of 85,009.
  const head = `${'long name '.repeat(500)}|b\n|-|-|\n`
  const text = head + 'a|b\n'.repeat(20_000)
  expect(textsOf(text).join('').length).toBeLessThan(2 * text.length)
})

test('code that has ended does not go on', () => {
  // The `~~~` block is never closed, but the first line at the edge ends its list item and the
  // block with it.
  const code = '- ```js\n  let a\n  ```\n\n  ~~~\n  never closed\n\n'
  const pieces = textsOf(code + 'Text with some words.\n\n'.repeat(900))
  for (const piece of pieces.slice(1)) expect(piece).toMatch(/^Text/)
})

test('what was drawn stays while a text grows or changes at one place', () => {
  const text = lines(3000, (index) => (index % 3 ? `Sentence ${index}.` : ''))
  const before = partText(text)
  // It has 7600 characters, more than one piece may hold, and begins within the last line of the
  // text.
  const addition = ' More.\n\nAnd more.\n\n'.repeat(400)
  const grown = partText(text + addition, before)
  expect(grown.pieces.slice(0, before.pieces.length - 1)).toEqual(before.pieces.slice(0, -1))
  expect(grown.pieces[before.pieces.length - 1]!.key).toBe(before.pieces.at(-1)!.key)
  const textsOfGrown = grown.pieces.map((piece) => piece.text)
  // Parting anew from the last piece must give the same cuts as parting everything from the start.
  expect(textsOfGrown).toEqual(textsOf(text + addition))

  const changed = partText(text.replace('Sentence 1000.', 'Another sentence.'), before)
  const keys = new Set(before.pieces.map(({ key }) => key))
  const added = changed.pieces.filter(({ key }) => !keys.has(key))
  expect(added.length).toBeLessThan(4)
  expect(changed.pieces[0]).toEqual(before.pieces[0])
  // Only the key is compared: the replacement is 3 characters longer, so the beginning of this
  // piece has moved.
  expect(changed.pieces.at(-1)!.key).toBe(before.pieces.at(-1)!.key)
})
