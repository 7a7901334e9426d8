/*
 * Checks the reading and writing of front matter from three sides. Tables fix what counts as front
 * matter and what is reported when it is broken. Round trips show that written values come back
 * the same, down to the digits. Last, generated YAML compares the fast reader with the YAML
 * library, whose result is the standard.
 */
import { isDeepStrictEqual } from 'node:util'
import { expect, test } from 'vitest'
import { parseDocument } from 'yaml'
import { readFrontmatter, renderFrontmatterDocument } from './frontmatter.ts'
import { readPlainFrontmatter } from './plainFrontmatter.ts'

/**
 * Turns the offset into the body itself and the diagnostics into their line numbers, so that a row
 * can state them plainly.
 */
function read(text: string) {
  const { bodyOffset, diagnostics, ...reading } = readFrontmatter(text)
  const problems = diagnostics.map(({ line }) => line)
  return { ...reading, body: text.slice(bodyOffset), problems }
}

const none = { frontmatter: {}, problems: [], complete: true }

// The fences must be exact: a space after the first, or an empty line before it, makes everything
// body. With a repeated key the last value wins, but the reading is marked incomplete.
test.each([
  ['---\n---\nBody\n---\nMore', { ...none, body: '---\n---\nBody\n---\nMore' }],
  ['---\n\n---\nBody', { ...none, body: 'Body' }],
  ['--- \na: 1\n---\nBody', { ...none, body: '--- \na: 1\n---\nBody' }],
  ['\n---\na: 1\n---\n', { ...none, body: '\n---\na: 1\n---\n' }],
  ['---\r\na: 1\r\n---\r\nBody', { ...none, frontmatter: { a: 1 }, body: 'Body' }],
  // An editor's invisible mark at the start is no text.
  ['\ufeff---\na: 1\n---\nBody', { ...none, frontmatter: { a: 1 }, body: 'Body' }],
  ['\ufeffBody', { ...none, body: 'Body' }],
  ['---\na: |\n  x\n  --- y\n---', { ...none, frontmatter: { a: 'x\n--- y\n' }, body: '' }],
  // A list, a scalar or a broken map is no front matter to write back: the user's text would go.
  ['---\n- a\n---\nBody', { ...none, complete: false, body: 'Body' }],
  ['---\nSome words\n---\nBody', { ...none, complete: false, body: 'Body' }],
  [
    '---\na: 1\na: 2\nb: 3\n---\n',
    { frontmatter: { a: 2, b: 3 }, body: '', problems: [2], complete: false },
  ],
  ['---\na: &x [*x]\n---\n', { ...none, complete: false, body: '', problems: [null] }],
  ['---\nraw: !!binary aGk=\n---\n', { ...none, frontmatter: { raw: 'aGk=' }, body: '' }],
])('front matter of %j', (text, expected) => {
  expect(read(text)).toEqual(expected)
})

test('what is written reads back the same, and writing it again adds nothing', () => {
  // The same array under two keys is what could lead the writer to use an anchor.
  const shared = ['Ada']
  const frontmatter = {
    title: 'A: b # c',
    quoted: '[[People/Ada|Ada]]',
    date: '2030-05-01',
    digits: '0123',
    word: 'true',
    lines: 'one\n---\n two\n',
    long: 'word '.repeat(60),
    people: shared,
    owners: shared,
    nested: { empty: {}, none: null, list: [{ a: 1 }, []] },
    last: 'one\n\n',
  }
  const text = renderFrontmatterDocument(frontmatter, '\n\n# Heading\n')
  // Of the two leading line breaks one comes back. Rendering that body again has to give the
  // identical text, so blank lines do not pile up with each save.
  expect(read(text)).toEqual({ ...none, frontmatter, body: '\n# Heading\n' })
  // Other programs read these files too, and many know no anchors.
  expect(text).not.toContain('&')
  expect(renderFrontmatterDocument(frontmatter, read(text).body)).toBe(text)
  expect(renderFrontmatterDocument({ a: 1 }, '\n\n    code\n    more')).toBe(
    '---\na: 1\n---\n\n    code\n    more',
  )
})

test('no digit of a number is lost when the front matter is written again', () => {
  const texts = [
    '+491701234567',
    '01067',
    '1.10',
    '491701234567890123',
    '12e5',
    '.inf',
    '-7',
    '2.5',
  ]
  const { frontmatter } = read(`---\nvalues: [${texts}]\n01: x\n---\n`)
  // The first six stay texts because a number would be written differently: `1.10` would become
  // 1.1, and the 18 digits exceed what a double holds exactly. Only -7 and 2.5 survive as numbers.
  expect(frontmatter).toEqual({ values: [...texts.slice(0, 6), -7, 2.5], '01': 'x' })
  expect(read(renderFrontmatterDocument(frontmatter, '')).frontmatter).toEqual(frontmatter)
})

test('the fast reader gives what the YAML library gives, or nothing', () => {
  const starts = 'a: |b: |c: |  a: |  b: |    c: |- |  - |a:|b:|  a:|true: |a:b|'.split('|')
  const words =
    `Ada title b-c true Null 0 7 012 -3 1.5 1e3 1e-3 3e5-1 0x1-f 0x1f 2030-05-01 2030-05-01T09:00:00Z 10:30 a:b a:
    : , # - ? ! & * > | % @ ~ . ... --- [ ] { } "x" 'y' "a, ' "" [] {} [Ada] [a, x] é ー 😀 \\n <<`.split(
      /\s+/,
    )
  // Repeated entries here and in the lists below make the common cases more likely.
  const joints = ['', ' ', ' ', ' ', '  ', ', ', ',', '\t']
  // A fixed seed gives the same samples on every run, so a failure can be repeated. The products
  // stay below 2^53 and are therefore exact.
  let seed = 1
  const pick = <T>(list: T[]) => {
    seed = (seed * 48271) % 2147483647
    return list[Math.floor((seed / 2147483647) * list.length)]!
  }
  let accepted = 0
  for (let sample = 0; sample < 50_000; sample += 1) {
    const lines = Array.from({ length: pick([1, 1, 2, 3]) }, () => {
      const value = Array.from(
        { length: pick([0, 1, 1, 1, 2, 3]) },
        () => pick(joints) + pick(words),
      )
      return pick(starts) + value.join('').replace(/^ /, '') + pick(['', '', '', ' '])
    })
    const block = lines.join(pick(['\n', '\r\n']))
    const fast = readPlainFrontmatter(block)
    // Giving up is allowed, as the fast reader need not know all of YAML; a wrong answer is not.
    if (!fast) continue
    accepted += 1
    const document = parseDocument(block, { version: '1.2', schema: 'core', logLevel: 'error' })
    const slow = { block, errors: document.errors, value: document.toJS() }
    // The assertion runs only after a mismatch and then has to fail; `block` is in the expected
    // value so that the message shows the sample.
    if (!isDeepStrictEqual(slow, { block, errors: [], value: fast })) expect(fast).toEqual(slow)
  }
  // Without this a reader that refused every sample would pass.
  expect(accepted).toBeGreaterThan(500)
})
