/*
 * Checks that editing front matter touches nothing but the fields or texts concerned, using whole
 * texts as expectations so that a lost comment, quote or blank line shows.
 */
import { expect, test } from 'vitest'
import { replaceFrontmatterTexts, setFrontmatterFields } from './editFrontmatter.ts'

const text = `---
id: old # ours
phone: 0301234567
tags: [a, "b c"]
aliases:
  - One
  - Two

# People
people:
  - "[[Acme]]"
  - Acme   # the firm
owner: 'Acme'
---

Acme`

test('fields change where they stand, and all around them stays', () => {
  const changed = setFrontmatterFields(text, { id: 'new', aliases: ['Three'], merged: ['x: y'] })
  expect(changed).toBe(
    text
      .replace('old', 'new')
      .replace('  - One\n  - Two', '  - Three')
      .replace("'Acme'\n", '\'Acme\'\nmerged:\n  - "x: y"\n'),
  )
  // An empty field is filled in place, a new one goes last, and both take the line ends of the
  // file.
  expect(setFrontmatterFields('---\r\nid:\r\na: 1\r\n---\r\nText', { id: 'x', b: 2 })).toBe(
    '---\r\nid: x\r\na: 1\r\nb: 2\r\n---\r\nText',
  )
  expect(setFrontmatterFields('Text', { id: 'x' })).toBe('---\nid: x\n---\n\nText')
  expect(() => setFrontmatterFields('---\ntitle: A: b\n---\n', { id: 'x' })).toThrow('mistakes')
})

test('texts are replaced in the quotes that they have, and never in broken front matter', () => {
  // The comma is what forces quotes on the plain `Acme`; the quoted ones keep their kind. The
  // body's "Acme" stays, being outside the front matter.
  const rename = (value: string) => value.replace('Acme', 'Firms/Acme, Inc')
  expect(replaceFrontmatterTexts(text, rename)).toBe(
    text
      .replace('"[[Acme]]"', '"[[Firms/Acme, Inc]]"')
      .replace('- Acme ', '- "Firms/Acme, Inc" ')
      .replace("'Acme'", "'Firms/Acme, Inc'"),
  )
  const broken = '---\ntitle: Acme: the deal\nowner: Acme\n---\n'
  expect(replaceFrontmatterTexts(broken, rename)).toBe(broken)
})
