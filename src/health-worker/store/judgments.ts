/*
 * Reads the AI's stored judgments, tells whether a wanted repair has worked, and puts a judgment
 * into words.
 */
import {
  type HealthAdjudication,
  healthAdjudicationSchema,
} from '../../shared/records/healthAdjudication.ts'
import type { RepairReceipt } from '../../shared/records/memoryHealth.ts'
import type { HealthDatabase } from './openHealthDatabase.ts'

/**
 * The list goes in as one JSON parameter, so its length needs no change to the SQL. Fingerprints
 * without a judgment are left out, and the result need not follow the order of the list.
 */
export function readJudgments(database: HealthDatabase, fingerprints: string[]) {
  return database
    .prepare<[string], string>(
      `SELECT json FROM adjudications
       WHERE finding_fingerprint IN (SELECT value FROM json_each(?))`,
    )
    .pluck()
    .all(JSON.stringify(fingerprints))
    .map((json) => healthAdjudicationSchema.parse(JSON.parse(json)))
}

/** Whether the repair that the AI wanted was made, and helped. */
export function isCarriedOut(judgment: HealthAdjudication, receipt: RepairReceipt | undefined) {
  return (
    judgment.judgment === 'repair' &&
    judgment.confidence === 'high' &&
    receipt?.findingFingerprint === judgment.findingFingerprint &&
    receipt.status === 'succeeded' &&
    receipt.postconditionPassed
  )
}

/**
 * The limit of 2000 includes the prefix, so a long rationale loses its end.
 */
export function describeJudgment({ confidence, rationale }: HealthAdjudication) {
  return `Adjudication (${confidence}): ${rationale}`.slice(0, 2000)
}
