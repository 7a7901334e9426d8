/*
 * Runs two reviews in a row against a fake AI that fails on more than two documents, and records
 * the size of each question. The reviews are separate instances that share one request, so what
 * the second knows of the first comes through the stages map.
 */
import { expect, test } from 'vitest'
import { judgeDocuments, readDocuments } from '../../../test/support/judgeDocuments.ts'
import { memoryDocument } from '../../../test/support/memoryDocument.ts'
import type { ReviewRequest } from '../../routines/memory/reviews/MemoryReviewer.ts'
import { RetryAllowance } from '../../runtime/stages/RetryAllowance.ts'
import { defaultRunProfile } from '../../shared/records/runProfiles.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type { RunEvent } from '../../shared/records/runs.ts'
import type { ReviewPlace } from './askReviewer.ts'
import { MemoryReview } from './MemoryReview.ts'

test('what was too much for the AI at once is asked in small parts by later turns, too', async () => {
  const profile = defaultRunProfile('anthropic')
  const asked: number[] = []
  async function* answer({ prompt }: RunRequest) {
    const { length } = readDocuments(prompt)
    asked.push(length)
    // Five documents time out, while parts of two or one are answered.
    if (length > 2) yield { type: 'failed', code: 'timeout', message: 'Too slow.' } as RunEvent
    yield { type: 'structured-output', value: judgeDocuments(prompt, () => undefined) } as RunEvent
    yield { type: 'completed' } as RunEvent
  }
  const place: ReviewPlace = {
    workspaceId: 'workspace',
    workspacePath: '/workspace',
    configuration: { requested: profile, effective: profile, fallbackReason: null },
    registry: {
      start: async (request) => ({
        runId: request.runId,
        sessionId: null,
        events: answer(request),
        cancel: async () => {},
      }),
      cancel: async () => {},
    },
  }
  // Outlives both reviews and carries the remembered splits from one to the next.
  const stages = new Map<string, string>()
  const request: ReviewRequest = {
    routineId: 'memory-reconcile-weekly',
    profile,
    documents: Array.from({ length: 5 }, (_, index) => memoryDocument(`Notes/${index}.md`)),
    settledTargetIds: [],
    mostConnectorReads: 0,
    deadlineAt: Date.now() + 3_600_000,
    now: () => new Date(),
    retries: new RetryAllowance(),
    signal: new AbortController().signal,
    assertCurrent() {},
    yieldRequested: async () => false,
    stages: {
      read: async (key) => stages.get(key) ?? null,
      write: async (key, value) => void stages.set(key, value),
    },
    saved: {
      // No earlier judgments are offered, so the second review has to ask about all five again.
      load: async () => [],
      saveBatch: async () => {},
      contextHash: 'a'.repeat(64),
      snapshotHash: 'b'.repeat(64),
    },
  }
  const review = async () => {
    const { judgments } = await new MemoryReview(place, request, async () => null).run()
    return judgments.length
  }
  expect(await review()).toBe(5)
  // The full batch fails first, then its parts of 2, 2 and 1 succeed. Splicing empties the list
  // for the second review.
  expect(asked.splice(0)).toEqual([5, 2, 2, 1])
  expect(await review()).toBe(5)
  // No leading 5: the second review begins with small parts at once.
  expect(asked).toEqual([2, 2, 1])
})
