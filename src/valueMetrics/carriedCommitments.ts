import type { WeekObligations } from '../shared/records/tasks.ts'
import type { ValueOutcome } from '../shared/records/valueMetrics.ts'
import { valueOutcome } from './valueOutcome.ts'

/** The open tasks that nobody had to keep in mind this week. Each counts once a week. */
export function carriedCommitments(
  { weekStart, open }: Pick<WeekObligations, 'weekStart' | 'open'>,
  now: Date,
): ValueOutcome[] {
  const kind = 'obligation.open.weekly-carried'
  const occurredAt = now.toISOString()
  return open.map(({ obligationId }) =>
    valueOutcome({
      kind,
      sourceFeature: 'obligations.ledger',
      occurredAt,
      deduplicationParts: [kind, weekStart, obligationId],
      facts: { weekStart, projection: 'week' },
    }),
  )
}
