/*
 * Checks what parseReviewOutput refuses and what it blacks out, starting from one valid judgment
 * on a real note. The table spoils that judgment in one respect at a time and expects the matching
 * issue; the other tests follow texts through the redaction.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import { parseReviewOutput } from './parseReviewOutput.ts'

const ownAddress = 'ada@birkholm.example'
/**
 * The at sign in the path makes part of this link look like an address as well, so it also shows
 * that a link is taken as a whole.
 */
const ownLink = 'https://birkholm.example/@ada/plan.html'
/**
 * The owed field repeats six characters a hundred times, well over the 500 that are shown, so it
 * counts as cut. The nextStep field is short and may be changed.
 */
const [harbor, quay, ferry] = ['harbor', 'quay', 'ferry'].map((id) =>
  memoryDocument(
    `Notes/${id}.md`,
    `---
id: ${id}
owed: ${'Much. '.repeat(100)}
nextStep: Ask ${ownAddress} on 3 May, see ${ownLink}
---

# ${id}
`,
  ),
)
const targets = [harbor!, quay!, ferry!]
/**
 * It leaves out supportingDocumentIds, although findFault goes through that list, so the schema
 * has to fill it in.
 */
const judgment = {
  targetDocumentId: 'harbor',
  targetRevision: harbor!.revision,
  judgment: 'confirmed',
  rationale: 'It is signed.',
  findingFingerprint: null,
  recommendation: null,
  confidence: 'high',
  operations: [],
}
const change = { documentId: 'harbor', expectedRevision: harbor!.revision }
/**
 * Only harbor is up for judgment, while all three notes are known. So quay may support a judgment
 * but not be the target of one.
 */
const parse = (...judgments: object[]) =>
  parseReviewOutput({ value: { judgments }, text: '' }, [harbor!], targets)

test.each([
  { wrong: { targetRevision: quay!.revision }, issue: 'unknown or stale target revision' },
  { wrong: { supportingDocumentIds: ['pier'] }, issue: 'unknown supporting document' },
  {
    wrong: { judgment: 'unresolved', recommendation: 'Close it.' },
    issue: 'recommendation without an in-app action',
  },
  {
    wrong: { operations: [{ ...change, type: 'trash' }] },
    issue: 'ambiguous deletion proposed as confirmation',
  },
  {
    wrong: { operations: [{ ...change, type: 'link', targetDocumentId: 'pier' }] },
    issue: 'unknown link target',
  },
  {
    wrong: {
      operations: ['One.', 'Two.'].map((content) => {
        // Either addendum alone would pass; the second one to the same note is the fault.
        return { ...change, type: 'append-addendum', content }
      }),
    },
    issue: 'multiple competing changes to one memory',
  },
  {
    wrong: { operations: [{ ...change, type: 'update-fields', fields: { owed: 'Much.' } }] },
    issue: 'change of a field that was shown in part',
  },
  { wrong: { confidence: 'sure' }, issue: 'invalid field confidence' },
  { wrong: { targetDocumentId: 'quay' }, issue: 'unknown or duplicate targetDocumentId' },
])('a judgment is refused for: $issue', ({ wrong, issue }) => {
  const { judgments, failures, issues } = parse({ ...judgment, ...wrong })
  expect(judgments).toEqual([])
  // The failure belongs to the document that was asked about. Even the judgment that names quay
  // leaves harbor as the one without a valid answer.
  expect([...failures.keys()]).toEqual(['harbor'])
  expect(issues).toContain(issue)
})

// The bracket and comma after the link must not make it look new, and the changed date must not
// matter. Only the address that the note does not hold is replaced.
test('what the note holds already stays', () => {
  const nextStep = `Ask ${ownAddress} on 5 May (see ${ownLink}), and ben@harbor.example.`
  const operations = [{ ...change, type: 'update-fields', fields: { nextStep } }]
  const { judgments } = parse({ ...judgment, operations })
  expect(judgments).toMatchObject([
    {
      operations: [
        { fields: { nextStep: nextStep.replace('ben@harbor.example', '[account redacted]') } },
      ],
    },
  ])
})

// The second judgment on harbor is dropped without making it a failure. The comma after the
// address and the word after the link remain.
test('of two judgments the first stands, without addresses from the mail', () => {
  const content = 'Ask ben@harbor.example, see https://harbor.example/a?b=c now.'
  const operations = [{ ...change, type: 'append-addendum', content }]
  const { judgments, failures } = parse({ ...judgment, operations }, judgment)
  expect(failures.size).toBe(0)
  expect(judgments).toMatchObject([
    { operations: [{ content: 'Ask [account redacted], see [resource redacted] now.' }] },
  ])
})
