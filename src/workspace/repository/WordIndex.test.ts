/*
 * Checks which texts `WordIndex` finds for a query and in what order. The first test makes a small
 * index anew for each query, with titles weighing five times as much as bodies. The second takes
 * one index through so many removals that the numbers of texts are freed and used again.
 */
import { expect, test } from 'vitest'
import { WordIndex } from './WordIndex.ts'

function makeIndex(texts: Record<string, { title: string; body: string }>) {
  const index = new WordIndex({ title: 5, body: 1 })
  for (const [id, text] of Object.entries(texts)) index.set(id, text)
  return index
}

test.each([
  { name: 'a whole word before its beginning', query: 'plan', expected: ['plan', 'planning'] },
  { name: 'a title before a text', query: 'ada', expected: ['ada', 'tea', 'plan'] },
  { name: 'nearly the right spelling', query: 'lovelcae', expected: ['ada'] },
  {
    name: 'both words before one, the rarer one first',
    query: 'ada tea',
    expected: ['tea', 'ada', 'plan'],
  },
  { name: 'accents, digits and signs', query: 'CAFÉ 2027 🚀', expected: ['tea'] },
  { name: 'an accented word while it is typed', query: 'zuri', expected: ['zurich'] },
  { name: 'accents stored as signs of their own', query: 'Zu\u0308ri', expected: ['zurich'] },
  { name: 'any part of an unspaced text', query: '学校', expected: ['school'] },
  { name: 'its last sign', query: '校', expected: ['school'] },
  { name: 'nothing', query: '... ?', expected: [] },
])('finds $name', ({ query, expected }) => {
  // `planning` goes in before `plan`, so only closeness can turn them round: 1 for the whole word,
  // 0.3 + 0.5 * 4 / 8 = 0.55 for its beginning. For "ada", the titles of `ada` and `tea` reach the
  // same level, and a tie keeps the order given here.
  const index = makeIndex({
    planning: { title: 'Planning', body: 'Next year' },
    plan: { title: 'Plan', body: 'With Ada' },
    ada: { title: 'Ada Lovelace', body: 'A person' },
    zurich: { title: 'Office', body: 'Zürich' },
    school: { title: '東京学校', body: '' },
    tea: { title: 'Tea with Ada', body: 'In the café, 2027. 🚀' },
  })
  expect(Array.from(index.search(query), ({ id }) => id)).toEqual(expected)
})

test('what is removed or replaced is found no more, in an index of any size', () => {
  const text = (number: number) => ({ title: `t${number}`, body: `common x${number % 50}` })
  const index = makeIndex({})
  for (let number = 0; number < 2000; number++) index.set(`${number}`, text(number))
  // The thousandth removal drops the old entries, so the texts added next take over freed numbers.
  for (let number = 0; number < 2000; number += 2) index.delete(`${number}`)
  for (let number = 0; number < 2000; number += 4) index.set(`new ${number}`, text(number + 1))
  expect([...index.search('common')]).toHaveLength(1500)
  const expected = Array.from({ length: 40 }, (_, index) => `${index * 50 + 7}`)
  // `new 56` holds the text of 57, and 57 % 50 is 7. Of the multiples of four, every 25th fits.
  const added = Array.from({ length: 20 }, (_, index) => `new ${index * 100 + 56}`)
  const found = Array.from(index.search('x7'), ({ id }) => id)
  expect(found.toSorted()).toEqual([...expected, ...added].toSorted())
})
