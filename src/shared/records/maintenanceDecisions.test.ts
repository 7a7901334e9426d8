import { expect, test } from 'vitest'
import {
  decisionRevisionBasis,
  isCurrentMemoryRecord,
  maintenanceDecisionSchema,
} from './maintenanceDecisions.ts'

const at = '2030-05-01T09:00:00Z'
const digest = 'a'.repeat(64)
const decision = {
  schemaVersion: 1,
  decisionId: 'decision-1',
  workspaceId: 'workspace-1',
  occurrenceId: 'run-1',
  findingFingerprint: digest,
  ruleId: 'routine.memory-review-monthly.judgment',
  ruleVersion: 2,
  evidenceRevisions: [digest],
  title: 'Close the launch project',
  recommendation: 'The launch took place.',
  proposedOperations: [
    {
      documentId: 'a',
      expectedRevision: digest,
      type: 'update-fields',
      fields: { status: 'done' },
    },
  ],
  disposition: 'pending',
  userRationale: null,
  deferUntil: null,
  createdAt: at,
  updatedAt: at,
  reopenedAt: null,
  supersedesDecisionId: null,
}
const lastRefresh = {
  occurrenceId: 'run-2',
  checkedAt: at,
  outcome: 'source-changed',
  checkedTargets: 1,
  totalTargets: 1,
}
const revisionText = (saved: object) =>
  JSON.stringify(decisionRevisionBasis(maintenanceDecisionSchema.parse(saved)))

test('the revision follows the decision, not its rechecks or the order of saved fields', () => {
  const reordered = Object.fromEntries(Object.entries(decision).reverse())
  expect(revisionText({ ...reordered, lastRefresh })).toBe(revisionText(decision))
  expect(revisionText({ ...decision, userRationale: 'Done' })).not.toBe(revisionText(decision))
})

test.each([
  { frontmatter: {}, current: true },
  { frontmatter: { status: 'Completed' }, current: false },
  { frontmatter: { status: [['Completed']] }, current: false },
  { frontmatter: { status: 'active', lifecycle: 'archived' }, current: false },
  { frontmatter: { lifecycle: 'Archived' }, current: true },
  // Users write what they like: one such document must not stop every review.
  { frontmatter: { status: { toString: null } }, current: true },
])('$frontmatter is current: $current', ({ frontmatter, current }) => {
  expect(isCurrentMemoryRecord(frontmatter)).toBe(current)
})
