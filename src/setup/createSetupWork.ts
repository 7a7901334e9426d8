import type { SetupWork } from '../routines/scheduler/SchedulerNeeds.ts'
import type { SetupJourney } from '../shared/records/setupJourney.ts'
import {
  initialSetupReviewActive,
  setupOccurrenceYields,
} from '../shared/setup/initialSetupReviewActive.ts'
import type { SetupJourneyCoordinator } from './SetupJourneyCoordinator.ts'

/** What the set-up means for routines. The scheduler asks in the middle of a pass and can't wait. */
export function createSetupWork(
  journey: Pick<SetupJourneyCoordinator, 'latest' | 'settleTurn'>,
): SetupWork {
  /** While the record can't be read, routines run as if there were no set-up. */
  const ask = (question: (record: SetupJourney) => boolean, otherwise: boolean) =>
    journey.latest ? question(journey.latest) : otherwise
  return {
    allowsRoutines: () => ask((record) => isBehindUser(record) || hasPrepared(record), true),
    allowsFirstRuns: () => ask(isBehindUser, true),
    isPreparing: () => ask(initialSetupReviewActive, false),
    isPaused: (journeyId) =>
      ask((record) => record.journeyId === journeyId && record.reviewPausedAt !== null, false),
    defers: (run) => ask((record) => setupOccurrenceYields(record, run), false),
    async settleBatch(run) {
      await journey.settleTurn(run)
    },
  }
}

function isBehindUser({ existingWorkspace, acknowledgedAt }: SetupJourney) {
  return existingWorkspace || acknowledgedAt !== null
}

function hasPrepared(record: SetupJourney) {
  return record.initialAnchor !== null && !initialSetupReviewActive(record)
}
