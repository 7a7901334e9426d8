import type { RoutineDispatch, RoutineOccurrence } from '../records/routineOccurrence.ts'

export function newDispatch(now: Date): RoutineDispatch {
  return { queuedAt: now.toISOString(), startedAt: null, turn: 0 }
}

/** A run as it starts its next turn; `active` memory maintenance runs beside the user. */
export function beginDispatchTurn(
  occurrence: RoutineOccurrence,
  now: Date,
  maintenance?: 'active',
): RoutineOccurrence {
  const { maintenance: _, ...dispatch } = occurrence.dispatch ?? newDispatch(now)
  return {
    ...occurrence,
    dispatch: {
      ...dispatch,
      ...(maintenance && { maintenance }),
      startedAt: now.toISOString(),
      turn: dispatch.turn + 1,
    },
  }
}

/** A run whose turn ended before its work did, as it queues for the next one. */
export function requeueDispatch(occurrence: RoutineOccurrence, now: Date): RoutineOccurrence {
  const dispatch = occurrence.dispatch ?? { startedAt: null, turn: 1 }
  return { ...occurrence, dispatch: { ...dispatch, queuedAt: now.toISOString() } }
}

/** Since when a run waits for its turn, in milliseconds since 1970. */
export function waitingSince({
  dispatch,
  scheduledFor,
}: Pick<RoutineOccurrence, 'dispatch' | 'scheduledFor'>) {
  const due = Date.parse(scheduledFor)
  return dispatch ? Math.max(Date.parse(dispatch.queuedAt), due) : due
}
