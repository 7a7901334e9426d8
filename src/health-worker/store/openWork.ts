import { pageRule } from '../../shared/health/pageRule.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { findingReviewVersion } from '../../shared/records/healthAdjudication.ts'
import type { HealthDatabase } from './openHealthDatabase.ts'

const isOpen = "state = 'open'"

/**
 * What the user has undone is theirs. Of the page that changes with the memory, that is only the state
 * to which they went back.
 */
export const isLeft = `(fingerprint IN (SELECT fingerprint FROM left_to_user)
  OR (rule_id = '${pageRule}' AND EXISTS (
    SELECT 1 FROM repairs
    WHERE repairs.attempt_key = findings.attempt_key
      AND json ->> 'status' = 'rolled-back' AND json ->> 'postconditionPassed')))`

/**
 * Findings that may be repaired without asking. The system's own files change all the time, so that
 * for them a state that was repaired once says nothing.
 */
export const repairable = [
  isOpen,
  'attempt_key IS NOT NULL',
  `NOT ${isLeft}`,
  `(kind IS NULL OR NOT EXISTS
    (SELECT 1 FROM repairs WHERE repairs.attempt_key = findings.attempt_key))`,
]

/**
 * The AI has judged the finding as it is now. A judgment whose repair was taken back, but not by the
 * user, counts no more: the receipt has no key then.
 */
const isJudged = `EXISTS (
  SELECT 1 FROM adjudications
  WHERE finding_fingerprint = fingerprint AND adjudications.basis = findings.basis
    AND review_version = ${findingReviewVersion}
    AND NOT (adjudications.judgment = 'repair' AND EXISTS (
      SELECT 1 FROM repairs
      WHERE receipt_id = adjudications.json ->> 'repairReceiptId' AND attempt_key IS NULL)))`

/** What a rule can repair is repaired by it, or left to the user. */
export const isForAI = '(adjudicatable AND attempt_key IS NULL)'

/** Findings that the AI still has to judge. */
export const toJudge = [isOpen, isForAI, `NOT ${isLeft}`, `NOT ${isJudged}`]

/** A repair that changed something, and had to be taken back. */
const hasFailed = `EXISTS (
  SELECT 1 FROM repairs
  WHERE repairs.attempt_key = findings.attempt_key AND json ->> 'status' <> 'succeeded'
    AND json_array_length(json, '$.undoTokens') > 0)`

/** How much is left to do, and for whom. */
export function countOpenWork(database: HealthDatabase) {
  const count = (conditions: string[]) =>
    database
      .prepare<[], number>(`SELECT count(*) FROM findings WHERE ${conditions.join(' AND ')}`)
      .pluck()
      .get()!
  const needsUser = `(${isLeft} OR (${isForAI} AND ${isJudged})
    OR (evidence_class = 'certain' AND NOT adjudicatable AND attempt_key IS NULL))`
  return {
    toJudge: count(toJudge),
    needsUser: count([isOpen, needsUser]),
    failedRepairs: count([isOpen, 'attempt_key IS NOT NULL', `NOT ${isLeft}`, hasFailed]),
  }
}

/** The same as long as the same work is left to do without the user; null when there is none. */
export function openWorkRevision(database: HealthDatabase, withJudgments: boolean) {
  const keys = (column: string, conditions: string[]) =>
    database
      .prepare<[], string>(`SELECT ${column} FROM findings WHERE ${conditions.join(' AND ')}`)
      .pluck()
      .all()
  const work = [
    ...keys('attempt_key', repairable),
    ...(withJudgments ? keys('basis', toJudge) : []),
  ]
  return work.length ? sha256Hex(JSON.stringify(work.sort())) : null
}
