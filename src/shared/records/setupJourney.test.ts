/*
 * Checks that a stored setup journey lacking the defaulted fields still parses, and that defaults
 * are not shared between parses.
 */
import { expect, test } from 'vitest'
import { setupJourneySchema } from './setupJourney.ts'

test('a journey saved before its newer fields existed is read with their defaults', () => {
  const at = '2030-05-01T09:00:00Z'
  // A field added to the schema without a default or `optional` would make this parse fail, as it
  // would for journeys already stored in this shape.
  const saved = {
    schemaVersion: 1,
    workspaceId: 'workspace-1',
    journeyId: 'journey-1',
    lifecycle: 'active',
    currentStep: 'sources',
    initialAnchor: at,
    dismissedAt: null,
    acknowledgedAt: null,
    historyWindowDays: 30,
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
    createdAt: at,
    updatedAt: at,
  }
  const journey = setupJourneySchema.parse(saved)
  expect(journey).toEqual({
    ...saved,
    existingWorkspace: false,
    todayReminderDismissedAt: null,
    reviewPausedAt: null,
    reviewPauseSettled: false,
    sourceSelectionIds: [],
    partialCoverageAccepted: false,
    workingPictureRefreshPending: false,
    startRequest: null,
    preparationDeadline: null,
    taskPreparation: { status: 'waiting', references: [], problem: null },
    handoff: null,
  })

  // Two journeys must not share the lists of a default.
  journey.taskPreparation.references.push({ kind: 'task', id: 'task-1', revision: '1' })
  // The default is a function that builds a new object for each parse, so the push above stays in
  // the first journey. A list shared between parses would still hold `task-1` here.
  expect(setupJourneySchema.parse(saved).taskPreparation.references).toEqual([])
})
