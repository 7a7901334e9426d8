/*
 * Renders `SourceReviewProgress` to static markup and compares its paragraphs with the expected
 * lines, so no browser is needed.
 */
import { type ComponentProps, createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { SourceReviewProgress } from './SourceReviewProgress.tsx'

// Each row overrides the defaults below, where 4 are completed and the total is null. The lines
// have to match in number and order, so a row also proves that nothing else is said: the compact
// one loses its message.
test.each<[Partial<ComponentProps<typeof SourceReviewProgress>>, string[]]>([
  [
    { unit: 'threads', phase: 'generating', total: 10, reviewedTotal: 3, reviewTargetTotal: 12 },
    ['3 of 12 email threads reviewed'],
  ],
  [{ unit: 'threads', phase: 'generating', total: 10 }, ['Reading · 4 of 10 threads reviewed']],
  [{ unit: 'documents' }, ['Reading · 4 documents found']],
  [
    { unit: 'messages', phase: 'collecting', total: 50, reviewedTotal: 0, scopeLabel: 'Inbox' },
    ['Reading · 4 of 50 messages retrieved', 'Inbox'],
  ],
  [{ scopeLabel: '2027-03-10 – 2027-03-17' }, ['Reading', 'Mar 10 – Mar 17']],
  [{ scopeLabel: '2027-03-10 Scans' }, ['Reading', '2027-03-10 Scans']],
  [{ unit: 'results', total: 5, reviewedTotal: 1, compact: true }, ['1 email thread reviewed']],
])('progress %o reads %o', (props, lines) => {
  const html = renderToStaticMarkup(
    createElement(SourceReviewProgress, {
      label: 'Progress',
      message: 'Reading',
      completed: 4,
      total: null,
      ...props,
    }),
  )
  // Takes the text of each paragraph up to the next tag; what the bar renders outside paragraphs
  // doesn't count.
  expect([...html.matchAll(/<p(?: [^>]*)?>([^<]*)</g)].map(([, text]) => text)).toEqual(lines)
})
