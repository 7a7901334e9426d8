/*
 * Tests how conversations pass through a transfer record and back, and how compareHistories judges
 * two records. The compared histories mostly go through both conversions first, so that they have
 * the form of an export.
 */
import { expect, test } from 'vitest'
import { makeTransferRecord } from '../../../test/support/makeTransferRecord.ts'
import type { ConversationTransferRecord } from '../../shared/records/conversationTransfers.ts'
import { compareHistories, fromTransferRecord, toTransferRecord } from './transferRecords.ts'

test('a conversation that went to another workspace and back is the same one', () => {
  const record = makeTransferRecord('Plan', 2, { pinnedAt: '2030-05-01T08:00:00Z' })
  const there = fromTransferRecord(record, 'there')
  expect(there.metadata).toMatchObject({
    workspaceId: 'there',
    transferIdentity: record.identity,
    latestRunId: there.events.at(-1)!.runId,
    readThroughEvent: { runId: there.events.at(-1)!.runId, sequence: 2 },
    pinnedAt: record.pinnedAt,
  })
  // Two exchanges stay two runs, because the events of one run share one new id.
  expect(new Set(there.events.map(({ runId }) => runId)).size).toBe(2)
  const back = toTransferRecord(there)
  expect(back.identity).toBe(record.identity)
  // Each side got a random conversationId and so other run ids, which must not count as a
  // difference.
  expect(compareHistories(back, toTransferRecord(fromTransferRecord(record, 'here')))).toBe(
    'present',
  )
})

test('an unfinished run gets an end that is no history of its own', () => {
  const record = makeTransferRecord('Plan', 2)
  const unfinished = { ...record, events: record.events.slice(0, -1) }
  const exported = toTransferRecord(fromTransferRecord(unfinished, 'here'))
  expect(exported.events.at(-1)).toMatchObject({ type: 'failed', code: 'cancelled' })
  // The added end is filtered out, so the complete stored history already has everything.
  expect(compareHistories(toTransferRecord(fromTransferRecord(record, 'here')), exported)).toBe(
    'present',
  )
})

// The numbers are exchanges, stored before incoming: with 1 and 3 the incoming history goes on
// with a further question.
test.each([
  ['the same', 2, 2, 'present'],
  ['shorter', 3, 2, 'present'],
  ['longer', 1, 3, 'newer'],
  ['longer than nothing', 0, 1, 'newer'],
] as const)('a history that is %s', (_, stored, incoming, expected) => {
  expect(compareHistories(normalized(stored), normalized(incoming))).toBe(expected)
})

test('a history with another word, or with a longer answer, is a different one', () => {
  const stored = normalized(1)
  const longer = normalized(3)
  // The second event now stands first too, so the histories already part at the start.
  const changed = { ...longer, events: longer.events.with(0, { ...longer.events[1]! }) }
  expect(compareHistories(stored, changed)).toBe('different')
  // What follows the first event is no question, and only a user event may continue a stored
  // history.
  const half = { ...stored, events: stored.events.slice(0, 1) }
  expect(compareHistories(half, longer)).toBe('different')
})

function normalized(exchanges: number): ConversationTransferRecord {
  return toTransferRecord(fromTransferRecord(makeTransferRecord('Plan', exchanges), 'here'))
}
