/*
 * Counts the findings for the report, the triage and the review. A single query groups the rows by
 * whatever the figures depend on, and each figure is then a sum over the groups that pass its
 * test. All figures therefore come from one reading of the database and agree with each other.
 */
import { findingReviewVersion } from '../../shared/records/healthAdjudication.ts'
import type {
  HealthCounts,
  HealthEvidenceClass,
  HealthFindingDelta,
  HealthFindingState,
  HealthQueryPage,
  HealthReport,
} from '../../shared/records/memoryHealth.ts'
import type { HealthDatabase } from './openHealthDatabase.ts'
import { isForAI, isLeft } from './openWork.ts'

interface Group {
  evidenceClass: HealthEvidenceClass
  state: HealthFindingState
  delta: HealthFindingDelta
  focus: 'priority' | 'generated' | 'active'
  /**
   * Narrower than the column of the same name: a finding with an attempt key gives 0 here, since a
   * rule can repair it.
   */
  adjudicatable: 0 | 1
  /** What the AI said of the findings as they are now. Not asked when they are left to the user. */
  judgment: string | null
  count: number
}

type FindingCounts = Pick<HealthReport, 'counts' | 'deltaCounts'> &
  Required<Pick<HealthQueryPage, 'triage' | 'review'>>

/** Tells the findings of a kind apart by how the user looks at them. */
export const focusColumn = `CASE WHEN impact IN ('critical', 'high') THEN 'priority'
  WHEN scope = 'generated' THEN 'generated' ELSE 'active' END`

/**
 * The left join keeps findings without a judgment, and one made on another basis counts as none.
 * Adjudications have one row per fingerprint, so the join can't count a finding twice. GROUP BY
 * goes by position: a new column before the count must be added there as well.
 */
const groupsQuery = `
  SELECT evidence_class AS evidenceClass, state, delta, ${focusColumn} AS focus,
    ${isForAI} AS adjudicatable,
    CASE WHEN ${isLeft} THEN 'unresolved'
      ELSE judgment END AS judgment,
    count(*) AS count
  FROM findings LEFT JOIN adjudications
    ON finding_fingerprint = fingerprint AND adjudications.basis = findings.basis
    AND (review_version = ${findingReviewVersion} OR (review_version = 3 AND state = 'resolved'))
  GROUP BY 1, 2, 3, 4, 5, 6`

export function countFindings(database: HealthDatabase): FindingCounts {
  const groups = database.prepare<[], Group>(groupsQuery).all()
  const count = (isCounted: (group: Group) => boolean) =>
    groups.filter(isCounted).reduce((sum, group) => sum + group.count, 0)
  const byClass = (isCounted: (group: Group) => boolean): HealthCounts => {
    const ofClass = (name: HealthEvidenceClass) =>
      count((group) => group.evidenceClass === name && isCounted(group))
    return {
      certain: ofClass('certain'),
      candidate: ofClass('candidate'),
      coverage: ofClass('coverage'),
    }
  }
  // The focus is decided in order, so a certain finding of high impact in the generated scope
  // counts as priority, not as generated.
  const inFocus = (focus: Group['focus']) =>
    count((group) => isOpen(group) && group.evidenceClass === 'certain' && group.focus === focus)
  const waiting = (isCounted: (group: Group) => boolean) =>
    count((group) => isOpen(group) && group.evidenceClass !== 'coverage' && isCounted(group))
  // The first three review figures split the open findings outside coverage without overlap. One
  // that is for the AI but left to the user has the judgment 'unresolved' from the query, so it
  // counts there and not as awaiting the AI.
  return {
    counts: byClass(({ state }) => state !== 'resolved' && state !== 'suppressed'),
    deltaCounts: {
      new: byClass(({ delta }) => delta === 'new'),
      persisting: byClass(({ delta }) => delta === 'persisting'),
      reopened: byClass(({ delta }) => delta === 'reopened'),
      resolved: byClass(({ delta }) => delta === 'resolved'),
    },
    triage: {
      priority: inFocus('priority'),
      active: inFocus('active'),
      generated: inFocus('generated'),
    },
    review: {
      awaitingAI: waiting(({ adjudicatable, judgment }) => !!adjudicatable && !judgment),
      unresolved: waiting(({ adjudicatable, judgment }) => !!adjudicatable && !!judgment),
      needsAttention: waiting(({ adjudicatable }) => !adjudicatable),
      coverage: count((group) => isOpen(group) && group.evidenceClass === 'coverage'),
      cleared: count(({ state, judgment }) => state === 'resolved' && judgment === 'benign'),
    },
  }
}

/**
 * A failed finding still needs work, so it counts as open.
 */
function isOpen({ state }: Group) {
  return state === 'open' || state === 'failed'
}
