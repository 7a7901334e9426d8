import { expect, test } from 'vitest'
import { sha256Hex } from '../sha256Hex.ts'
import { parseFrontmatter } from './parseFrontmatter.ts'

test('a text parses the same however often it comes, whatever callers do with the result', () => {
  const text = '---\ntags: [a]\ndate: 2.5\n---\n[[Ada]] body'
  const expected = {
    frontmatter: { tags: ['a'], date: 2.5 },
    body: '[[Ada]] body',
    links: ['Ada'],
    revision: sha256Hex(text),
    diagnostics: [],
    complete: true,
  }
  for (let time = 0; time < 5; time += 1) {
    const parsed = parseFrontmatter(text)
    expect(parsed).toEqual(expected)
    parsed.links.push('changed')
    ;(parsed.frontmatter.tags as string[]).push('changed')
  }
})
