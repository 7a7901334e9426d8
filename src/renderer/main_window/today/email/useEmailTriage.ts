import { useEffect } from 'react'
import type { RoutineOccurrence } from '../../../../shared/records/routineOccurrence.ts'
import type { RoutineQueueView } from '../../../../shared/records/routineOverview.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { useAction } from '../../shell/state/useAction.ts'
import { useRefreshed } from '../../shell/state/useRefreshed.ts'
import { onTaskChanges } from '../tasks/onTaskChanges.ts'
import { unknownEmailFailure } from './emailTexts.ts'
import { pickEmailTriageOccurrence } from './pickEmailTriageOccurrence.ts'

export const emailReading = ['email triage', BridgeClient.emailTriage] as const

/** The mail that was found to matter, and the review that looks for more. */
export function useEmailTriage() {
  // A burst of changes costs one reading.
  const triage = useRefreshed(...emailReading, { stateIntervalMs: 1000 })
  const queue = useRefreshed('routine queue', BridgeClient.routineQueue)
  useTriageChanges(triage.changed, queue.refresh)

  const asking = useAction<'review'>()
  const isAsking = asking.running !== null
  const { occurrence, isBlocking } = queue.value
    ? pickEmailTriageOccurrence(queue.value)
    : { occurrence: null, isBlocking: false }
  return {
    view: triage.value,
    failure: asking.failure ?? triage.failure,
    refresh: triage.refresh,
    amend: triage.amend,
    occurrence,
    isInProgress: isAsking || occurrence !== null,
    /** What is shown is the present state of things. */
    isLoaded: triage.value !== undefined && queue.value !== undefined,
    /** Another review would have to wait for this one. */
    isBlocked: isAsking || isBlocking,
    /** Looks for new mail now. */
    review: () =>
      asking.run(
        'review',
        async () => {
          const started = await BridgeClient.runRoutineNow('email-triage')
          queue.amend((view) => withStarted(view, started))
        },
        (error) => describeBridgeError(error, unknownEmailFailure),
      ),
  }
}

function useTriageChanges(triageChanged: () => void, refreshQueue: () => void) {
  useEffect(() => {
    const ends = [
      BridgeClient.onEmailTriageChanged(triageChanged),
      // Mails show the tasks that came of them.
      onTaskChanges(triageChanged),
      BridgeClient.onRoutineProgress(({ routineIds }) => {
        if (!routineIds.includes('email-triage')) return
        refreshQueue()
        triageChanged()
      }),
    ]
    return () => {
      for (const end of ends) end()
    }
  }, [triageChanged, refreshQueue])
}

/** The queue as it will be read next. */
function withStarted(view: RoutineQueueView, started: RoutineOccurrence): RoutineQueueView {
  const isOther = ({ occurrenceId }: RoutineOccurrence) => occurrenceId !== started.occurrenceId
  const running = view.running.filter(isOther)
  const queued = view.queued.filter(({ occurrence }) => isOther(occurrence))
  return {
    running: started.state === 'running' ? [...running, started] : running,
    queued:
      started.state === 'running'
        ? queued
        : [...queued, { occurrence: started, waitingReason: 'queued' }],
    checkedAt: new Date().toISOString(),
  }
}
