/*
 * Sets a decision that names the ferry project against thirty weekly notes that resemble the
 * meeting by path, enough to crowd the project out of an expanded list.
 */
import { expect, test } from 'vitest'
import { indexedDocument, memoryDocument } from '../../../test/support/memoryDocument.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import { findPossibleTargets } from './findPossibleTargets.ts'

test('the project that a decision names is among the first to be shown', () => {
  const meeting = [
    'Meetings/2030-05-01 Weekly.md',
    '## Notes\n\nThe harbour was busy.\n\n## Decisions\n\nThe ferry sails from June.\n\n## Next\n\nCall Ada.',
  ] as const
  const documents = [
    indexedDocument(...meeting),
    ...Array.from({ length: 30 }, (_, index) => indexedDocument(`Meetings/Weekly ${index}.md`)),
    indexedDocument('Projects/Harbour.md', '# Harbour'),
    indexedDocument('Projects/Ferry line.md', '# Ferry line'),
  ]
  const finding = { ruleId: 'memory.decision.unpropagated', subjects: [{ path: meeting[0] }] }
  const targets = findPossibleTargets([finding as HealthFinding], documents, {
    texts: [memoryDocument(...meeting)],
    isExpanded: true,
  })
  // Each weekly note shares "meetings" and "weekly" with the meeting's path, while "ferry" in the
  // decision section alone brings the project 5 points.
  expect(targets.map(({ path }) => path)[0]).toBe('Projects/Ferry line.md')
  // The harbour stands only under Notes, so it scores nothing.
  expect(targets.map(({ title }) => title)).not.toContain('Harbour')
})
