/*
 * Renders MarkdownView to static HTML and checks what a text may turn into: links, pictures,
 * tables, tasks and footnotes, HTML kept as text, inert links and very deep lists. The tests share
 * one helper, which strips presentational attributes so that expectations can stay short.
 */
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { MarkdownView } from './MarkdownView.tsx'

const read = (markdown: string, linkBehavior?: 'inert') => {
  // Without a handler wikilinks would be drawn inert, and no case could expect a role="button".
  const onWikilink = () => {}
  const html = renderToStaticMarkup(
    createElement(MarkdownView, { markdown, linkBehavior, onWikilink }),
  )
  return html.replaceAll(/ (?:class|style|tabindex|dir|data-long|aria-[a-z]+)="[^"]*"/gi, '')
}
const textOf = (html: string) => html.replaceAll(/<[^>]+>/g, '')

test.each([
  ['![[diagram.png]]', 'Image not loaded: diagram.png'],
  ['![](https://example.com/track.png)', 'Image not loaded</span>'],
  ['[x](javascript:alert(1))', '<span title="javascript:alert(1)">x</span>'],
  ['[x](file:///etc/passwd)', '<span title="file:///etc/passwd">x</span>'],
  ['[x](../People/Ann.md)', '<span title="../People/Ann.md">x</span>'],
  ['[https://bank.example](https://example.com)', ' title="https://example.com" target="_blank"'],
  ['see www.example.com.', '<a href="http://www.example.com"'],
  ['[[__init__]]', '<span role="button">__init__</span>'],
  ['[[People/Ann#Contact|*Ann*]]', '<span role="button">*Ann*</span>'],
  ['|a|\n|-|\n|[[Ann|A]] `[[Ann|A]]`|', '<span role="button">A</span> <code>[[Ann|A]]</code>'],
  ['- [x] done', '<input type="checkbox" disabled="" checked=""/>done'],
  ['|a|\n|-|\n|100<br>200|', '100<br/>200'],
  ['Dear <name>,', 'Dear &lt;name&gt;,'],
  ['<div onclick="x()">All **words**</div>', '&gt;All <strong>words</strong>&lt;/div&gt;'],
  ['[^1] and [^2]\n\n[^1]: A\n[^2]: B', 'data-footnote="note-2">2</button><div><p>B</p>'],
  ['[a]\n\n[a]: https://example.com', '<a href="https://example.com"'],
])('%s is shown as %s', (markdown, expected) => {
  const html = read(markdown)
  expect(html).toContain(expected)
  // The view's own div elements have lost their attributes in read, so "<div " with a space could
  // only come from the text. Escaped HTML passes, as it begins with "&lt;".
  expect(html).not.toMatch(/<(?:img|div) |onclick="/)
})

test('inert text has no link that does anything', () => {
  const html = read('[[Ann]] [x](https://example.com) [[library:abc]]', 'inert')
  // The helper still passes onWikilink here, so this also shows that inert wins over a given
  // handler.
  expect(html).not.toMatch(/<a\b|<button|role="button"/)
  expect(html).toContain('title="Staged link to Ann"')
})

test('no word is lost below the deepest list', () => {
  // Each list adds two block levels, the list and its item, so 60 of them go far past the 24 at
  // which parseMarkdown reads the rest as a paragraph.
  const lines = Array.from({ length: 60 }, (_, level) => `${'  '.repeat(level)}- word${level}`)
  const text = textOf(read(lines.join('\n')))
  for (const word of Array.from({ length: 60 }, (_, level) => `word${level}`))
    expect(text).toContain(word)
})
