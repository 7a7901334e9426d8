/*
 * Parses a policy holding just the fields that have no default and compares the whole result, so a
 * changed default value in the schema fails here.
 */
import { expect, test } from 'vitest'
import { workspacePolicySchema } from './actionPolicy.ts'

test('an older policy file gains the limits, pauses and switches that it lacks', () => {
  const older = {
    schemaVersion: 1,
    version: 'policy-1',
    authorizedRoots: ['/home/ada/Tavrin'],
    authorizedAccounts: [],
    enabledCapabilities: ['email.read'],
    allowedRecipients: [],
    allowedDomains: [],
    validFrom: '2030-05-01T08:00:00+02:00',
  }
  // A default fills in only for an absent key, and as a whole: `memoryMaintenance` and
  // `localTools` come complete because `older` has neither. Spreading `older` shows that given
  // values pass unchanged.
  expect(workspacePolicySchema.parse(older)).toEqual({
    ...older,
    communicationDailyLimit: 50,
    calendarMutationDailyLimit: 25,
    trashRetentionDays: 30,
    financialActionsEnabled: false,
    globalPaused: false,
    pausedConnectors: [],
    pausedCapabilities: [],
    connectorAuthorities: [],
    anomalyThreshold: 10,
    memoryMaintenance: { mode: 'autonomous', paused: false, runOnOpen: true, runOnChange: true },
    localTools: {
      enabled: true,
      fileOperationsEnabled: true,
      commandExecutionEnabled: true,
      rememberedRoots: [],
      commandTimeoutMinutes: 30,
      maximumConcurrentCommands: 2,
    },
  })
})
