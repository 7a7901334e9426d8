/*
 * Counts what became of the works in a range and what share of the admitted ones is verified
 * complete. Parents that recoveries stand in for are found first. A work then falls under the
 * first heading that fits: unattributed, given up, delegated or admitted; coverage and deadlines
 * look at the admitted ones alone.
 */
import type { Interval } from '../../shared/coveredMs.ts'
import type { OperatingReport } from '../../shared/node/routineStore/reliabilityReport.ts'
import { stageOriginSchema } from '../../shared/node/supervision/workIdentity.ts'
import type { WorkRecord } from '../../shared/node/supervision/workRecord.ts'
import { operatingIdentityOf } from './operatingIdentity.ts'

/** What came of the work that was admitted, or still open, in a time. */
export function measureDelivery(
  all: WorkRecord[],
  [from, to]: Interval,
): OperatingReport['delivery'] {
  const isSettled = ({ settledAt }: WorkRecord, by = to) =>
    settledAt !== null && Date.parse(settledAt) <= by
  const works = all.filter((work) => {
    const admittedAt = Date.parse(work.admittedAt)
    // A work admitted earlier is kept unless it was settled before the range. With `from` at 100,
    // one settled at 100 stays and one settled at 99 goes.
    return admittedAt <= to && (admittedAt >= from || !isSettled(work, from - 1))
  })
  const delegated = delegatedIdentities(works)

  const counts = {
    admittedUnits: 0,
    verifiedComplete: 0,
    pending: 0,
    cancelledOrSuperseded: 0,
    delegatedParents: 0,
    unattributed: 0,
    deadlineUnits: 0,
    deliveredByDeadline: 0,
  }
  for (const work of works) {
    const isDelivered = isVerified(work) && isSettled(work)
    if (work.checkpoint.reliabilityAttempt === true) counts.unattributed++
    else if (isGivenUp(work) && isSettled(work)) counts.cancelledOrSuperseded++
    else if (delegated.has(operatingIdentityOf(work))) counts.delegatedParents++
    else {
      counts.admittedUnits++
      if (isDelivered) counts.verifiedComplete++
      else counts.pending++
      // A deadline after `to` can't be judged yet, so the work is left out of both deadline
      // counts.
      if (work.deadlineAt === null || Date.parse(work.deadlineAt) > to) continue
      counts.deadlineUnits++
      if (isDelivered && isSettled(work, Date.parse(work.deadlineAt))) counts.deliveredByDeadline++
    }
  }
  const { admittedUnits, verifiedComplete } = counts
  // With no admitted units the coverage is null, which differs from a coverage of zero.
  return { ...counts, coverage: admittedUnits ? verifiedComplete / admittedUnits : null }
}

/** Whether a work has ended well, and something has proven it. */
export function isVerified({ state, expectedRevisions }: WorkRecord) {
  return state === 'complete' && Boolean(expectedRevisions.completion)
}

export function isGivenUp({ state }: WorkRecord) {
  return state === 'cancelled' || state === 'superseded'
}

/** The works whose recoveries count in their place. */
function delegatedIdentities(works: WorkRecord[]) {
  const byId = new Map(works.map((work) => [work.id, work]))
  const parents = works.flatMap((work) => {
    const { reliabilityAttempt, recoveryTarget, reliabilityParentIdentity } = work.checkpoint
    // A recovery that was given up doesn't replace its parent, so the parent counts for itself
    // again.
    if (isGivenUp(work) || reliabilityAttempt === true || recoveryTarget === undefined) return []
    const { reliabilityOrigin, stageOrigin } = work.checkpoint
    // A missing or malformed origin gives undefined here instead of throwing, and the work then
    // names no parent.
    const origin = stageOriginSchema.safeParse(reliabilityOrigin ?? stageOrigin).data
    if (!origin) return []
    if (typeof reliabilityParentIdentity === 'string') return [reliabilityParentIdentity]
    const parent = byId.get(origin.workId)
    // If the parent isn't among these works or has moved to another generation, the identity is
    // put together from the origin: work w in generation 2 gives "w:2".
    return parent?.generation === origin.generation
      ? [operatingIdentityOf(parent)]
      : [`${origin.workId}:${origin.generation}`]
  })
  return new Set(parents)
}
