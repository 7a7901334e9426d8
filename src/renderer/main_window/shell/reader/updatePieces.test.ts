/*
 * Builds texts that are too long for one piece and states what must hold for them: nothing is
 * lost, a long block is opened again, and a small change leaves most of the drawn pieces alone.
 * The last test chains calls of `updatePieces`, each taking the earlier pieces as its first
 * argument.
 */
import { expect, test } from 'vitest'
import { splitMarkdown } from './splitMarkdown.ts'
import { updatePieces } from './updatePieces.ts'

const lines = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index)).join('\n')

test.each([
  { name: 'prose', text: lines(900, (index) => (index % 3 ? `Sentence ${index}.` : '')) },
  { name: 'one endless line', text: 'word '.repeat(4000) },
  { name: 'a word without end', text: '😀'.repeat(8000) },
  { name: 'one list', text: lines(900, (index) => `${index + 1}. item\n   - below it`) },
])('$name is parted without a loss', ({ text }) => {
  const pieces = splitMarkdown(text)
  expect(pieces.length).toBeGreaterThan(2)
  expect(pieces.join('')).toBe(text)
  expect(Math.max(...pieces.map((piece) => piece.length))).toBeLessThan(6001)
})

test.each([
  { name: 'code', open: '```js\n', line: 'const a = 1\n\n# no heading\n' },
  { name: 'code in a list', open: '- ```js\n', line: '  const a = 1\n\n' },
  { name: 'a table', open: '|a|b|\n|-|-|\n', line: '|1|2|\n' },
])('$name goes on in the next piece', ({ open, line }) => {
  const pieces = splitMarkdown(open + line.repeat(2000))
  expect(pieces.length).toBeGreaterThan(2)
  // Without its list sign, the second opening is the same as the first; the table has no such sign
  // and is looked for whole.
  for (const piece of pieces) expect(piece).toContain(open.replace('- ', ''))
})

test('code that has ended does not go on', () => {
  // Two blocks lie in one list item, the first closed and the second left open, before 900
  // paragraphs at the edge.
  const code = '- ```js\n  let a\n  ```\n\n  ~~~\n  never closed\n\n'
  const pieces = splitMarkdown(code + 'Text with some words.\n\n'.repeat(900))
  for (const piece of pieces.slice(1)) expect(piece).toMatch(/^Text/)
})

test('what was drawn stays while a text grows or changes at one place', () => {
  const text = lines(3000, (index) => (index % 3 ? `Sentence ${index}.` : ''))
  const before = updatePieces([], text)
  const grown = updatePieces(before, `${text} More.\n\nAnd more.`)
  expect(grown.slice(0, -1)).toEqual(before.slice(0, -1))
  expect(grown.at(-1)!.key).toBe(before.at(-1)!.key)

  const changed = updatePieces(before, text.replace('Sentence 1000.', 'Another sentence.'))
  // `includes` compares by identity, so a piece counts as kept only if `updatePieces` returned the
  // very object from before, not a copy with the same key.
  const isKept = changed.map((piece) => before.includes(piece))
  expect(isKept.filter((kept) => !kept).length).toBeLessThan(4)
  expect([isKept[0], isKept.at(-1)]).toEqual([true, true])
  expect(changed.filter((piece) => !before.includes(piece)).some(({ isLate }) => isLate)).toBe(
    false,
  )
})
