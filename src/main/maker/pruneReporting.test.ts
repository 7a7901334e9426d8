/*
 * Overfills the queue by three equal events and checks which ones pruneReporting removes and how
 * it counts them.
 */
import { expect, test } from 'vitest'
import { pruneReporting } from './pruneReporting.ts'
import { EmptyFeedback, type QueuedEvent } from './ServiceStateStore.ts'

test('keeps the newest ten megabytes of events, and counts what the others stood for', () => {
  const id = '6f1f7a52-5a0f-4a52-9d54-0f6d1b1d7c11'
  const entry: QueuedEvent = {
    accountId: 'account-1',
    installationId: id,
    event: {
      id,
      occurredAt: '2030-05-01T08:00:00.000Z',
      name: 'reporting.dropped',
      appVersion: '1.2.0',
      platform: 'darwin',
      build: 'alpha',
      count: 5,
    },
  }
  const capacity = Math.floor(10_485_760 / JSON.stringify(entry).length)
  // Copies, so that the identity check below can tell which entry came first.
  const reporting = Array.from({ length: capacity + 3 }, () => ({ ...entry }))
  const state = {
    installationId: id,
    reporting,
    dropped: { 'account-1': 1 },
    milestones: {},
    ...EmptyFeedback,
    feedback: [],
  }
  // Exactly seven days after the events, which is not yet too old: only the size removes any.
  const pruned = pruneReporting(state, Date.parse('2030-05-08T08:00:00Z'))
  // One was already lost, and three removed events stand for five each: 1 + 3 × 5 = 16.
  expect(pruned.dropped).toEqual({ 'account-1': 16 })
  expect(pruned.reporting).toHaveLength(capacity)
  expect(pruned.reporting[0]).toBe(reporting[3])
})
