/*
 * Builds the first journey record of a workspace, with no jobs, no result and both time stamps set
 * to the same moment.
 */
import { type SetupJourney, setupJourneySchema } from '../shared/records/setupJourney.ts'

/** Where every workspace begins: nothing asked yet. */
export function initialSetupJourney(
  workspaceId: string,
  journeyId: string,
  now: string,
): SetupJourney {
  // Parsing throws if the record breaks the schema. Fields not listed here, such as
  // `startRequest`, are left to the schema.
  return setupJourneySchema.parse({
    schemaVersion: 1,
    workspaceId,
    journeyId,
    lifecycle: 'not-started',
    currentStep: 'you',
    initialAnchor: null,
    dismissedAt: null,
    acknowledgedAt: null,
    historyWindowDays: 0,
    recentStatus: 'not-started',
    extendedStatus: 'not-started',
    jobs: [],
    firstResult: null,
    checked: {
      accountCount: 0,
      calendarDays: 0,
      emailDays: 0,
      commitmentDays: 0,
      importedItems: 0,
    },
    createdAt: now,
    updatedAt: now,
  })
}
