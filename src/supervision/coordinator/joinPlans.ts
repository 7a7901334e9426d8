/*
 * Merges retry plans that share a source run and a strategy, so that several failed targets can go
 * into one retry. Each plan joins the first earlier one that accepts it, or else stands for
 * itself.
 */
import type { SupervisedRetryPlan } from '../../routines/RoutineRecovery.ts'
import { latestTimestamp } from '../../shared/errors/latestTimestamp.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'

/** As many as one run may have. */
const mostWorks = 100

/** Plans that are alike become one retry, which waits for the last of them. */
export function joinPlans(plans: SupervisedRetryPlan[]) {
  const joined: SupervisedRetryPlan[] = []
  for (const plan of plans) {
    const index = joined.findIndex((other) => isJoinable(other, plan))
    const earlier = joined[index]
    if (earlier) joined[index] = join(earlier, plan)
    else joined.push(plan)
  }
  return joined
}

/**
 * The limit looks at the earlier plan: with one work per plan, the hundredth still joins and the
 * next begins another retry. Plans for a whole step stay apart from those for targets.
 */
function isJoinable(one: SupervisedRetryPlan, other: SupervisedRetryPlan) {
  return (
    one.strategy === other.strategy &&
    one.sourceOccurrenceId === other.sourceOccurrenceId &&
    one.workIds.length < mostWorks &&
    one.targetIds.length > 0 === other.targetIds.length > 0
  )
}

function join(one: SupervisedRetryPlan, other: SupervisedRetryPlan): SupervisedRetryPlan {
  return {
    ...one,
    workIds: [...one.workIds, ...other.workIds],
    targetIds: [...one.targetIds, ...other.targetIds],
    scheduledFor: latestTimestamp(one.scheduledFor, other.scheduledFor)!,
    identity: sha256Hex(JSON.stringify([one.identity, other.identity])),
  }
}
