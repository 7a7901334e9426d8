/*
 * Renders the page from a small set of documents, one working picture and two issues, and compares
 * it with the full expected text. The same input in reverse must give the same page, and a library
 * that holds only the rendered page must give the page of an empty one.
 */
import { expect, test } from 'vitest'
import { indexedDocument } from '../../../test/support/memoryDocument.ts'
import { renderNowDocument } from './renderNowDocument.ts'

/**
 * The asterisks in the first title must come out escaped, and the line break in `nextAction` as a
 * space, so that each priority stays one line of plain text.
 */
const picture = {
  summary: '',
  priorities: ['Ship *launch*', 'Hire'].map((title) => ({
    id: title,
    title,
    reason: '',
    nextAction: 'Call\nAda',
    evidenceIds: ['a'],
    origin: 'user',
    pinned: false,
  })),
  missingContext: null,
  noteId: 'priorities',
  revision: 'new',
  inputRevision: 'one',
  localDate: '2030-05-01',
  updatedAt: '2030-05-01T09:00:00Z',
  responsibilities: '',
  evidence: [],
  results: [],
  stale: false,
}

/**
 * Several entries are there to be left out: the archived project, the instruction and the source
 * despite their priority of 0, and the note HIRE, whose title differs from a priority of the
 * picture only by case. JSON is also YAML, so the picture fits on one line.
 */
const documents = [
  indexedDocument('Projects/Zeta.md', '---\nstatus: at-risk\npriority: High\n---\n'),
  indexedDocument('Projects/Alpha.md', '---\nstatus: active\npriority: 0.5\n---\n'),
  indexedDocument('Projects/Old.md', '---\nstatus: Active\narchived: true\n---\n'),
  indexedDocument('Projects/Other.md', '---\nstatus: Active\npriority: " high"\n---\n'),
  indexedDocument('Notes/Hire.md', '---\ntitle: HIRE\npriority: critical\n---\n'),
  indexedDocument(
    'Notes/Call.md',
    '---\nfollow_up: 2030-06-01\nupdatedAt: 2030-05-02T09:00:00Z\n---\n',
  ),
  indexedDocument('Notes/Bill.md', '---\ndue: 7\nfollowUpDate: 2030-01-01\n---\n'),
  indexedDocument('Notes/Lease.md', 'Text\n## DECISIONS \nSigned'),
  indexedDocument('Notes/Move.md', '---\ntype: decision\ndate: 2029-05-01\n---\n'),
  indexedDocument('Notes/Sale.md', '---\ntype: decision\ndate: 2030-04-30\n---\n'),
  indexedDocument(
    'Notes/Priorities.md',
    `---\nworkingPicture: true\nrecordRole: planning\npicture: ${JSON.stringify(picture)}\n---\n`,
  ),
  indexedDocument('Instructions/custom.md', '---\npriority: 0\n---\n'),
  indexedDocument('Sources/Report.pdf.source.md', '---\npriority: 0\n---\n'),
]

test('the page shows what matters now, the same whatever the order of the documents', () => {
  // Given in the opposite order to the one expected: the certain issue comes first on the page,
  // with a link because it has a path.
  const issues = [
    { severity: 'candidate' as const, id: 'a', message: 'Perhaps' },
    { severity: 'certain' as const, id: 'b', message: 'Broken', path: 'Notes/Call.md' },
  ]
  // Only two recent changes are allowed, so the list ends after Call and Sale, although Move has a
  // date too.
  const limits = {
    priorities: 4,
    activeProjects: 8,
    dueFollowUps: 8,
    recentDecisions: 5,
    recentChanges: 2,
    healthExceptions: 8,
  }
  const page = renderNowDocument('system', documents, issues, limits)
  expect(renderNowDocument('system', documents.toReversed(), issues, limits)).toBe(page)
  // Decisions run from the newest date to the oldest, with the undated Lease last. Bill has the
  // number 7 as `due` and is listed without a date.
  expect(page).toBe(`---
id: tav-now
type: note
schemaVersion: 1
timezone: system
generated: true
lifecycle: generated
artifactRole: summary
---

# Now

## Priorities

- **Ship \\*launch\\*** — Call Ada ([[Notes/Priorities|Priorities]])
- **Hire** — Call Ada ([[Notes/Priorities|Priorities]])
- [[Projects/Alpha|Alpha]]
- [[Projects/Zeta|Zeta]]

## Active projects

- [[Projects/Alpha|Alpha]]
- [[Projects/Zeta|Zeta]]

## Due follow-ups

- [[Notes/Bill|Bill]]
- [[Notes/Call|Call]] — due 2030-06-01

## Recent decisions

- [[Notes/Sale|Sale]]
- [[Notes/Move|Move]]
- [[Notes/Lease|Lease]]

## Recent changes

- [[Notes/Call|Call]]
- [[Notes/Sale|Sale]]

## Health exceptions

- Broken — [[Notes/Call]]
- Perhaps
`)
  expect(renderNowDocument('system', [indexedDocument('Now.md', page)], [])).toBe(
    renderNowDocument('system', [], []),
  )
})
