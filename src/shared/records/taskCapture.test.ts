/*
 * Checks which claims a capture receipt may make about its sources. Each case overlays a few
 * fields on a minimal valid receipt, and the parse must either succeed or give the coverage
 * message alone.
 */
import { expect, test } from 'vitest'
import { captureReceiptSchema } from './taskCapture.ts'

const at = '2030-05-01T09:00:00Z'
const digest = 'a'.repeat(64)
/**
 * Both ends are the same instant, 09:00 UTC. The range is valid because the schema compares parsed
 * times and admits equality; compared as text, 11:00 would come after 09:00.
 */
const sourceRange = { from: '2030-05-01T11:00:00+02:00', through: at }
const failure = {
  access: null,
  resource: 'mail',
  failure: { stage: 'read', code: 'timeout', count: 1 },
  observedAt: at,
}
const gap = {
  access: {
    providerId: 'anthropic',
    connectorId: 'gmail',
    resource: 'mail',
    accountId: null,
    identityRevision: null,
  },
  observedAt: at,
  reason: 'body-unavailable',
  messageIds: ['message-1'],
}
/**
 * With a total of 2, index 0 has a pass left (0 + 1 < 2) and index 1 has none (1 + 1 = 2), so only
 * the second may claim completeness.
 */
const [firstPass, lastPass] = [0, 1].map((index) => ({ plan: digest, index, total: 2 }))

/**
 * The optional source fields are left out, so the bare receipt claims nothing and needs no
 * `sourceRange`.
 */
function makeReceipt(changes: object) {
  return {
    schemaVersion: 1,
    receiptId: 'receipt-1',
    sources: ['gmail'],
    historical: false,
    startedAt: at,
    completedAt: at,
    durationMilliseconds: 0,
    observedReads: 0,
    proposed: 0,
    automaticallyAdded: 0,
    reviewQueued: 0,
    outcome: 'succeeded',
    errorCode: null,
    ...changes,
  }
}

const complete = {
  sourceCoverageComplete: true,
  sourceAcquisitionComplete: true,
  sourceAnalysisComplete: true,
}

// Even a false claim speaks of sources and needs dates. A gap requires coverage to be explicitly
// false, so leaving the field out is refused too. The mapped cases try each claim of `complete`
// alone, so no claim can hide behind another's refusal.
test.each([
  { name: 'nothing said of sources', changes: {}, valid: true },
  { name: 'all complete', changes: { sourceRange, ...complete }, valid: true },
  { name: 'complete without dates', changes: complete, valid: false },
  { name: 'incomplete without dates', changes: { sourceCoverageComplete: false }, valid: false },
  { name: 'a failure', changes: { sourceRange, sourceFailures: [failure] }, valid: true },
  { name: 'a failure without dates', changes: { sourceFailures: [failure] }, valid: false },
  {
    name: 'a failure under full coverage',
    changes: { sourceRange, sourceFailures: [failure], sourceCoverageComplete: true },
    valid: false,
  },
  {
    name: 'a failure under full acquisition',
    changes: { sourceRange, sourceFailures: [failure], sourceAcquisitionComplete: true },
    valid: false,
  },
  {
    name: 'a gap that coverage admits',
    changes: { sourceRange, sourceGaps: [gap], sourceCoverageComplete: false },
    valid: true,
  },
  { name: 'a gap kept quiet', changes: { sourceRange, sourceGaps: [gap] }, valid: false },
  { name: 'last pass', changes: { sourceRange, batch: lastPass, ...complete }, valid: true },
  { name: 'earlier pass', changes: { sourceRange, batch: firstPass }, valid: true },
  ...Object.keys(complete).map((claim) => ({
    name: `earlier pass with ${claim}`,
    changes: { sourceRange, batch: firstPass, [claim]: true },
    valid: false,
  })),
  {
    name: 'analysis of a failed pass',
    changes: { sourceRange, outcome: 'failed', sourceAnalysisComplete: true },
    valid: false,
  },
])('capture receipt: $name', ({ changes, valid }) => {
  const { error } = captureReceiptSchema.safeParse(makeReceipt(changes))
  // Expecting exactly one message keeps a malformed fixture from passing as a refused claim.
  expect(error?.issues.map(({ message }) => message)).toEqual(
    valid
      ? undefined
      : ['Source coverage must have captured dates and cannot conceal unfinished sources.'],
  )
})
