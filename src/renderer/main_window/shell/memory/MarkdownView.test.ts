/*
 * Checks the HTML that MarkdownView produces, rendered to a string without a browser. The cases
 * cover what wikilinks, web addresses, images and footnotes turn into. Nothing is clicked, so the
 * handlers themselves stay untested.
 */
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { MarkdownView } from './MarkdownView.tsx'

/**
 * A wikilink handler is always given, since without one the view draws memory links as inert
 * spans.
 */
const read = (markdown: string, linkBehavior?: 'inert') => {
  const onWikilink = () => {}
  const html = renderToStaticMarkup(
    createElement(MarkdownView, { markdown, linkBehavior, onWikilink }),
  )
  // Drops styling and accessibility attributes, so that expectations can name short tags such as
  // <button type="button">.
  return html.replaceAll(/ (?:class|style|tabindex|aria-[a-z]+)="[^"]*"/g, '')
}

test('code shows wikilinks as they were written, whatever stands around it', () => {
  const html = read('[[Ann]] `[[Ann|A]]`\n\n- one\n    - [[Ann]]\n\n```\n[[Ann#x]] [[Ann]]\n```')
  expect(html).toContain('<code>[[Ann|A]]</code>')
  expect(html).toContain('<code>[[Ann#x]] [[Ann]]\n</code>')
  // Of the five wikilinks in the text, three stand in code; the two others become buttons.
  expect(html.match(/<button type="button">Ann<\/button>/g)).toHaveLength(2)
})

// The title is empty for the javascript: and file: cases because the address is gone before the
// link is drawn; a relative path survives as the title.
test.each([
  ['![[diagram.png]]', 'Image not loaded: diagram.png'],
  ['![](https://example.com/track.png)', 'Image not loaded</span>'],
  ['[x](javascript:alert(1))', '<span title="">x</span>'],
  ['[x](file:///etc/passwd)', '<span title="">x</span>'],
  ['[x](../People/Ann.md)', '<span title="../People/Ann.md">x</span>'],
  ['[x](https://example.com)', '<a href="https://example.com" target="_blank" rel="noreferrer">'],
])('%s is shown as %s', (markdown, expected) => {
  const html = read(markdown)
  expect(html).toContain(expected)
  expect(html).not.toContain('<img')
})

test('a footnote and its place find each other', () => {
  const html = read('Text[^1].\n\n[^1]: Source.')
  // Captures the whole name, including any prefix before fn-1, so a prefix added to just one side
  // fails the test.
  const [, place] = /href="#([^"]*fn-1)"/.exec(html)!
  expect(html).toContain(`id="${place}"`)
})

test('inert text has no link that does anything', () => {
  const html = read('[[Ann]] [x](https://example.com) [[library:abc]]', 'inert')
  expect(html).not.toMatch(/<(?:a|button)\b/)
  expect(html).toContain('title="Staged link to Ann"')
})
