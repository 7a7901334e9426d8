/*
 * Checks the cleaning of both mail forms, plain text and Markdown nodes, on input full of blank
 * lines and breaks.
 */
import { expect, test } from 'vitest'
import type { MarkdownNode } from '../../shell/reader/parseMarkdown.ts'
import { dropEmptyParagraphs } from './dropEmptyParagraphs.ts'
import { normalizeMailPlainText } from './normalizeMailPlainText.ts'

const element = (tag: string, ...children: MarkdownNode[]) => ({ tag, children })
const br = element('br')

test('a mail keeps one empty line between its paragraphs, and no holes', () => {
  expect(normalizeMailPlainText('Dear Ada,\r\n\r\n \r\n\u200b\r\nyes.\r\rBen\n')).toBe(
    'Dear Ada,\n\nyes.\n\nBen\n',
  )
  const blank = element('p', ' ', br, element('strong', '\u200b'), br)
  // The blank string doesn't restart the count, so two of the five breaks in the middle remain,
  // and those at both ends go.
  const full = element('p', br, 'Yes.', br, br, ' ', br, br, br, 'Ben', br, ' ')
  expect(dropEmptyParagraphs([blank, element('blockquote', blank, full), element('hr')])).toEqual([
    element('blockquote', element('p', 'Yes.', br, br, ' ', 'Ben')),
    element('hr'),
  ])
})
