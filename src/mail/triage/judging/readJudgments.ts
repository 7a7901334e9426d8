/*
 * Reads an answer of unknown shape item by item, so that one bad item costs only its own thread.
 * An answer without a list of items gives two empty maps, and the caller has to notice which
 * threads are in neither.
 */
import { asMap } from '../../../shared/asMap.ts'
import type { SourceFailure } from '../../../shared/errors/sourceFailure.ts'
import {
  type TriageClassification,
  triageClassificationSchema,
} from '../../../shared/records/emailTriage.ts'

interface Judgments {
  results: Map<string, TriageClassification>
  /** Of threads whose judgment can't be used. */
  failures: Map<string, SourceFailure>
}

/** What a model has answered about these threads, whose places count as ranks where it gives none. */
export function readJudgments(
  answer: unknown,
  placeOf: (threadId: string) => number | undefined,
): Judgments {
  const judgments: Judgments = { results: new Map(), failures: new Map() }
  const items = asMap(answer)?.items
  for (const item of Array.isArray(items) ? items : []) {
    const { threadId, disposition, reason, rank } = asMap(item) ?? {}
    const place = typeof threadId === 'string' ? placeOf(threadId) : undefined
    // Without a place the thread wasn't asked about, and its item counts neither as result nor as
    // failure.
    if (typeof threadId !== 'string' || place === undefined) continue
    const { data, error } = triageClassificationSchema.safeParse({
      disposition,
      reason: typeof reason === 'string' ? reason.trim().slice(0, 1000).trim() : reason,
      rank: rank === undefined || rank === null ? place : wholeRank(Number(rank)),
    })
    // When an ID comes twice, the last usable item wins.
    if (data) judgments.results.set(threadId, data)
    else judgments.failures.set(threadId, invalid(error.issues.map(({ path }) => path[0])))
  }
  return judgments
}

export const missingJudgment: SourceFailure = {
  stage: 'classification',
  code: 'invalid-output',
  count: 1,
  issue: 'missing-item',
}

function wholeRank(rank: number) {
  // What isn't a number goes on as it is, for the schema to refuse: "first" becomes NaN and then
  // `invalid-rank`.
  return Number.isFinite(rank) ? Math.min(Math.max(Math.round(rank), 0), 10_000) : rank
}

function invalid(fields: unknown[]): SourceFailure {
  // Only one field is named, the disposition before the reason.
  const wrong = (['disposition', 'reason'] as const).find((field) => fields.includes(field))
  return { ...missingJudgment, issue: `invalid-${wrong ?? 'rank'}` }
}
