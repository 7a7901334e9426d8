/*
 * Runs the whole evaluation over small sets of files held in memory and compares the findings that
 * come out. Each test turns a map of paths and texts into documents, builds the link resolver from
 * those same documents, and evaluates them with a fixed clock and with facts that describe a
 * workspace in good order. Most tests then reduce a finding to its rule, its paths and its fix, so
 * that an expectation reads as one short row. Because all files of a case form one memory, a file
 * added for one rule can also change what another rule finds.
 */
import { expect, test } from 'vitest'
import { cpuTime } from '../../../test/support/cpuTime.ts'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import type { WorkspaceFacts } from '../../shared/health/healthProtocol.ts'
import { createLinkResolver } from '../../shared/memory/LinkResolver.ts'
import { evaluateMemoryHealth } from './evaluateMemoryHealth.ts'

/**
 * Dates in the files are chosen around this moment. `Projects/Old.md` was updated at 11:59:59 on
 * 17 March, which is 45 days and one second earlier, and is expected to be stale; a meeting of 1
 * May is of today, one of 30 April is not.
 */
const now = new Date('2030-05-01T12:00:00Z')
/**
 * These facts alone give no finding, so whatever a test finds comes from its files or from the
 * facts it changes.
 */
const facts: WorkspaceFacts = {
  journalFolder: 'Journal',
  timezone: 'UTC',
  diagnostics: [],
  nameClashes: [],
  unresolvedTransactions: [],
  indexHealthy: true,
  protocolHealthy: true,
  expectedNow: null,
  currentNow: null,
}

/**
 * Links resolve only among the files given here, so a target that a test leaves out is a missing
 * one. The changes replace whole fields of the facts.
 */
function evaluate(files: Record<string, string>, changes: Partial<WorkspaceFacts> = {}) {
  const documents = Object.entries(files).map(([path, text]) => memoryDocument(path, text))
  const links = createLinkResolver(documents)
  return evaluateMemoryHealth({ documents, links }, { ...facts, ...changes }, now)
}

/** A document with this front matter, which links to something, so that it is no lonely note. */
const page = (frontmatter: string, body = '') =>
  `---\n${frontmatter}\n---\n${body}\n[[library:harbour]]\n`

/**
 * One row for each finding: `memory.index.stale` becomes `index.stale`, then come the paths in the
 * order of the subjects, then the fix. A finding without a fix has no last entry, so a row that
 * ends with a path also asserts that nothing is offered for repair.
 */
const found = (files: Record<string, string>, changes?: Partial<WorkspaceFacts>) =>
  evaluate(files, changes).map(({ ruleId, subjects, fixId }) =>
    [ruleId.replace('memory.', ''), ...subjects.map(({ path }) => path), fixId].filter(Boolean),
  )

// Guards against false alarms: each file comes close to some rule without breaking it. A rule that
// is made stricter is likely to fail here first.
test('what a user would call right is left alone', () => {
  // The two Weekly meetings share a title, but `ownerKey` gives meetings no key, so their contents
  // are never compared. The link to 2030-04-05 has no target and is still no fault, because it
  // names a day, and `Portrait.png` has an ending that `isAttachment` accepts.
  const files = {
    // Empty fields and sections of a template that was used.
    'Projects/Pilot.md': page(
      'status: active\nowner: Ada\nnextStep: ""\ntags:\ndue:\nupdatedAt: 2030-04-30T12:00:00Z',
      '## Status\n\nCompleted the pilot in March, rollout next.\n',
    ),
    'Meetings/2030-04-01 Weekly.md': page('title: Weekly', '## Decisions\n\n- [ ] \n\n## Notes'),
    'Meetings/2030-04-08 Weekly.md': page(
      'title: Weekly',
      '## Decisions\n\nShip it. [[Projects/Pilot]]',
    ),
    // Another program keeps these there.
    'Daily/2030-04-01.md': page('type: journal\ndate: 2030-04-01', '# Daily'),
    'Daily/2030-04-02.md': page('type: journal\ndate: 2030-04-02', '# Daily'),
    'Journal/2030-04-03.md': page('type: journal\ndate: 2030-04-03', '![](rain.png)'),
    'Journal/2030/Rome.md': page('type: journal\ndate: 2030-04-04', 'We flew. [[2030-04-05]]'),
    'Journal/2029/03/2029-03-05.md': page(
      'type: journal\ndate: 2029-03-05\nstatus: active\nupdatedAt: 2029-03-05T12:00:00Z',
    ),
    'Notes/Books.md': page('due: 2030-12-31', '- [x] Dune: done\n- [ ] Emma'),
    'Notes/Table.md': 'Who | Where\n--- | ---\n[[Bob\\|he]] | [[https://example.com]]',
    // Others look after these.
    'Tasks/Call.md': page('recordRole: obligation\ntags: 7', 'Call [[Nobody]]'),
    'Tasks/Call again.md': page('recordRole: obligation', 'Call [[Nobody]]'),
    'Notes/Priorities.md': page('workingPicture: true\nrecordRole: planning', '[[Nobody]]'),
    'Notes/Meeting template.md': page('tags: 7', '[[]] [[{{name}}]]'),
    'Templates/Person.md': '[[{{project}}]]',
    'People/Bob.md': '![[Portrait.png]] ![[Files/Contract 1.2.pdf]]',
    'Sources/Book.source.md': '[[Nobody]]',
  }
  // Comparing rows instead of a count lets a failure show which rule spoke up and about which
  // file.
  expect(found(files)).toEqual([])
})

// Expected rows may stand in any order, but the paths within a row follow the sorted order of the
// documents. Among the copies, the fix depends on names and folders: the three Trip files all
// reduce to "trip" in one folder, and Ada has exactly one original beside an imported copy, so
// both get it. The two Budget files are both imported, which leaves no original in two folders, so
// they are reported without a fix. The Retro pair gives no row at all, since the texts are equal
// once the added link is taken off.
test.each<{ name: string; files: Record<string, string>; findings: string[][] }>([
  {
    name: 'links',
    files: {
      'Notes/A.md': '[[ ]] [[Roadmap]] [[library:one]] [[A]]',
      'Notes/B.md': page('prospectiveLinks: true', '[[Projects/{{name}}]] [[Later]]'),
      'Projects/One/Roadmap.md': page('owner: Ada', 'One'),
      'Projects/Two/Roadmap.md': page('owner: Ada', 'Two'),
    },
    findings: [
      ['link.ambiguous', 'Notes/A.md', 'Projects/One/Roadmap.md', 'Projects/Two/Roadmap.md'],
      ['link.empty', 'Notes/A.md'],
      ['content.likely-duplicate', 'Projects/One/Roadmap.md', 'Projects/Two/Roadmap.md'],
      ['link.coverage-gap', 'Notes/B.md'],
    ],
  },
  {
    name: 'journal entries at the wrong place',
    files: {
      'Journal/2030/3/2030-03-05.md': page('date: 2030-03-05', 'Moves'),
      'Journal/2030/3/2030-03-06.md': page('date: 2030-03-06', 'Joins'),
      'Journal/2030/03/2030-03-06.md': page('date: 2030-03-06', 'Is there'),
      'Journal/2030/3/2030-03-07.md': page('date: 2030-03-07', 'Is blocked'),
      'Journal/2030/03/2030-03-07.md': page('type: note', 'A note'),
      // A copy of the day before, with its date.
      'Journal/2030/03/2030-03-08.md': page('date: 2030-03-06', 'Stays'),
    },
    findings: [
      ['journal.route-mismatch', 'Journal/2030/3/2030-03-05.md', 'repair-journal-route'],
      [
        'journal.route-mismatch',
        'Journal/2030/3/2030-03-06.md',
        'Journal/2030/03/2030-03-06.md',
        'repair-journal-route',
      ],
      ['journal.route-mismatch', 'Journal/2030/3/2030-03-07.md', 'Journal/2030/03/2030-03-07.md'],
      ['journal.route-mismatch', 'Journal/2030/03/2030-03-08.md'],
      ['content.likely-duplicate', 'Journal/2030/03/2030-03-06.md', 'Journal/2030/3/2030-03-06.md'],
    ],
  },
  {
    name: 'finalized meetings',
    files: {
      'Meetings/Never noted.md': page('finalized: true\ndate: 2030-05-01'),
      'Meetings/2030-05-01 Noted by its name.md': page('finalized: true'),
      'Meetings/Old.md': page('finalized: true\ndate: 2030-04-30'),
      'Meetings/Undated.md': page('finalized: true'),
      'Meetings/Once.md': page('id: once\nfinalized: true'),
      'Meetings/Twice.md': page('id: twice\nstatus: finalized'),
      'Journal/2030/03/2030-03-05.md':
        '[[Once]] <!-- meeting:once --> <!--meeting:twice--><!-- meeting:twice -->',
    },
    findings: [
      ['meeting.breadcrumb-mismatch', 'Meetings/Never noted.md', 'repair-meeting-breadcrumb'],
      [
        'meeting.breadcrumb-mismatch',
        'Meetings/2030-05-01 Noted by its name.md',
        'repair-meeting-breadcrumb',
      ],
      ['meeting.breadcrumb-mismatch', 'Meetings/Old.md'],
      ['meeting.breadcrumb-mismatch', 'Meetings/Undated.md'],
      ['meeting.breadcrumb-mismatch', 'Meetings/Twice.md'],
    ],
  },
  {
    name: 'copies',
    files: {
      'Notes/Invoice May.md': page('', 'Rent 900'),
      'Notes/Invoice June.md': page('', 'Rent 900'),
      'Notes/Week 1.md': page('', 'Run, swim'),
      'Notes/Week 2.md': page('', 'Run, swim'),
      'Notes/Trip.md': page('', 'Rome'),
      'Notes/Trip (1).md': page('', 'Rome'),
      "Notes/Trip (Ada's conflicted copy 2030-04-01).md": page('', 'Rome'),
      'Projects/One/Launch.md': page('owner: Ada', 'The same checklist'),
      'Projects/Two/Launch.md': page('owner: Ada', 'The same checklist'),
      'Projects/One/Budget (imported 1).md': page('owner: Ada', 'The same budget'),
      'Projects/Two/Budget (imported 1).md': page('owner: Ada', 'The same budget'),
      'People/Ada.md': page('type: person', 'Knows ships'),
      'Old/Ada (imported 2).md': page('type: person\naliases: [Ada]', 'Knows ships'),
      // The user has just begun the second one.
      'Notes/Offsite.md': page('', 'Where, when, who'),
      'Notes/Offsite 2028.md': page('', 'Where, when, who'),
      'Notes/Sprint.md': page('', 'Goals, risks'),
      'Notes/Sprint (12).md': page('', 'Goals, risks'),
      // Memory health itself has linked one of two that were begun alike.
      'Notes/Retro May.md': page('title: Retro', 'Start, stop'),
      'Notes/Retro June.md': `${page('title: Retro', 'Start, stop')}\n\n## Related\n\n- [[Notes/Plan|Plan]]\n`,
      // Written at last: the first only stood for it.
      'Notes/_references/1f.md': page('title: Harbour\nrecoveredReference: Harbour', 'From notes'),
      'Notes/Harbour.md': page('title: Harbour', 'The new page'),
      'Notes/Plan.md': page('title: Plan', 'Go'),
      'Notes/Plan 2.md': page('title: Plan', 'Go  \r'),
      // Nobody can tick off a task that was copied, id and all.
      'Tasks/Call.md': page('id: call\nrecordRole: obligation'),
      'Tasks/Call copy.md': page('id: call\nrecordRole: obligation'),
    },
    findings: [
      ['id.duplicate', 'Tasks/Call copy.md', 'Tasks/Call.md'],
      ['content.exact-duplicate', 'Notes/Invoice June.md', 'Notes/Invoice May.md'],
      ['content.exact-duplicate', 'Notes/Week 1.md', 'Notes/Week 2.md'],
      [
        'content.exact-duplicate',
        'Notes/Trip (1).md',
        "Notes/Trip (Ada's conflicted copy 2030-04-01).md",
        'Notes/Trip.md',
        'consolidate-exact-duplicates',
      ],
      ['content.exact-duplicate', 'Notes/Offsite 2028.md', 'Notes/Offsite.md'],
      ['content.exact-duplicate', 'Notes/Sprint (12).md', 'Notes/Sprint.md'],
      ['content.exact-duplicate', 'Notes/Plan 2.md', 'Notes/Plan.md'],
      ['content.exact-duplicate', 'Projects/One/Launch.md', 'Projects/Two/Launch.md'],
      [
        'content.exact-duplicate',
        'Projects/One/Budget (imported 1).md',
        'Projects/Two/Budget (imported 1).md',
      ],
      [
        'content.exact-duplicate',
        'Old/Ada (imported 2).md',
        'People/Ada.md',
        'consolidate-exact-duplicates',
      ],
    ],
  },
  {
    name: 'fields and states',
    files: {
      'Projects/Old.md': page(
        'status: Active\ndate: 2030-02-30\ntags: [1]\nupdatedAt: 2030-03-17T11:59:59Z',
        '## Status\n## Current status\n### Now\n- Status: closed',
      ),
      'Notes/Alone.md': 'No links',
      'Meetings/Board.md': page(
        'attendees: [Dana Reyes (CFO), dana reyes, Team Leads, Jordan Smith, Ada Lovelace]\ndue: 2030-01-01',
        '## Decisions\n\nSell. It is done.',
      ),
      'People/Ada Lovelace.md': page(''),
      'Instructions/identity.md': page('', '- Executive: Jordan Vale'),
    },
    findings: [
      ['schema.invalid-date', 'Projects/Old.md'],
      ['schema.invalid-known-field', 'Projects/Old.md'],
      ['commitment.due-drift', 'Meetings/Board.md'],
      ['decision.unpropagated', 'Meetings/Board.md'],
      ['status.body-drift', 'Projects/Old.md'],
      ['status.stacked', 'Projects/Old.md'],
      ['record.possibly-stale', 'Projects/Old.md'],
      ['relationship.orphan', 'Notes/Alone.md'],
      ['coverage.project-operability', 'Projects/Old.md'],
      ['coverage.attendee-person', 'Meetings/Board.md'],
    ],
  },
])('finds faults in $name', ({ files, findings }) => {
  // All files of the case are evaluated together, as the duplicate, link and meeting rules look
  // across documents.
  const all = found(files)
  // `arrayContaining` accepts surplus findings, so the length has to be checked as well. Together
  // they demand exactly these rows, in any order.
  expect(all).toHaveLength(findings.length)
  expect(all).toEqual(expect.arrayContaining(findings))
})

// Findings for a missing target are grouped by scope and key, so the archived note gets one of its
// own.
test('a missing target is one finding for all who mention it, and stays the same', () => {
  // One.md mentions the person twice, in two spellings, and Two.md once. That makes three links
  // but a `referenceCount` of 2, because documents are counted, not links.
  const files = {
    'Notes/One.md': '[[Missing Person]] [[missing person]]',
    'Notes/Two.md': '[[missing person|her]]',
    'Notes/Old.md': page('archived: true', '[[Missing Person]]'),
  }
  // Sorts by scope in descending order, which puts "archived" before "active", so that the two can
  // be taken apart by position.
  const [archived, active] = evaluate(files).sort((a, b) => (a.scope < b.scope ? 1 : -1))
  // The spelling is that of the first document by path: One.md comes before Two.md, so the
  // capitals win over "missing person".
  expect(active).toMatchObject({
    title: 'Missing memory: Missing Person',
    scope: 'active',
    referenceCount: 2,
    linkTarget: 'Missing Person',
  })
  expect(archived).toMatchObject({ scope: 'archived', referenceCount: 1 })

  // Now Two.md alone mentions the target, and in its own spelling.
  const [later] = evaluate({ 'Notes/Two.md': files['Notes/Two.md'] })
  // The fingerprint must depend neither on who refers to the target nor on how it is written, or
  // the same fault would look new after an edit elsewhere.
  expect(later!.fingerprint).toBe(active!.fingerprint)
  // The revision does follow the references, so a change in the group can be noticed while the
  // fingerprint stands still.
  expect(later!.groupRevision).not.toBe(active!.groupRevision)
})

// `duplicateRules` passes on all 120 subjects, and the cut to 100 happens when the finding is
// built.
test('a group that is too large for one finding is told in part', () => {
  // The pages share both id and text, so they form one group for each of the two rules. Their link
  // to the library keeps them from being reported as lonely notes as well.
  const files = Object.fromEntries(
    Array.from({ length: 120 }, (_, number) => [`Notes/${number}.md`, page('id: same')]),
  )
  expect(evaluate(files).map(({ ruleId, subjects }) => [ruleId, subjects.length])).toEqual([
    ['memory.id.duplicate', 100],
    ['memory.content.exact-duplicate', 100],
  ])
})

// The texts are long rows of one character or mark, on which a careless pattern starts again at
// every position. With 100,000 repeats that would be about five billion steps instead of 100,000.
test('no text makes a rule slow', () => {
  const many = (text: string) => text.repeat(100_000)
  // The pairs must stay pairs: the first two texts are equal and reach the exact comparison, while
  // the last two share a title but not a text, so that `textBeforeRelations` has to work through
  // both. The row of `<` is aimed at the placeholder pattern, whose attempts each end at the next
  // `<`.
  const texts = [
    `Same${many(' ')}x`,
    `Same${many(' ')}x`,
    many('<!--meeting:'),
    page('type: meeting', `## Decisions\n${many('\n')}x`),
    page('prospectiveLinks: true', `[[${many('<')}]]`),
    page(`type: meeting\nattendees: ["a${many(' ')}b"]`),
    page('title: Same', `One${many('\n')}x`),
    page('title: Same', `Two${many('\n')}x`),
  ]
  const files = Object.fromEntries(texts.map((text, index) => [`Notes/${index}.md`, text]))
  // One limit covers all the texts together, including the making of the documents and the
  // resolver, which `evaluate` does within the measured call.
  expect(cpuTime(() => evaluate(files))).toBeLessThan(3000)
})

// These findings come from the facts and not from the text of a document, which is why one
// harmless page is enough.
test('the system’s own files are checked, too', () => {
  const changes = {
    nameClashes: [['Notes/Plan.md', 'Notes/plan.md']],
    unresolvedTransactions: ['one.json'],
    indexHealthy: false,
    protocolHealthy: false,
    expectedNow: '# Now\n\nSoon',
    currentNow: '# Now\r\n\r\nLater',
  }
  // Here the order counts, too: name clashes come before the other workspace rules.
  // `Notes/plan.md` is listed although no such document was given, since a clash names both paths.
  expect(found({ 'Notes/Plan.md': page('') }, changes)).toEqual([
    ['path.portable-collision', 'Notes/Plan.md', 'Notes/plan.md'],
    ['transaction.unresolved', 'one.json'],
    ['index.stale', '.tav/indexes', 'rebuild-derived-index'],
    ['protocol.managed-drift', 'CLAUDE.md', 'restore-managed-protocol'],
    ['now.drift', 'Now.md', 'regenerate-now'],
  ])
  // Line endings and spaces at the end are no drift, and an empty memory gives no findings of its
  // own.
  expect(found({}, { expectedNow: 'Same  \r\n', currentNow: 'Same' })).toEqual([])
})
