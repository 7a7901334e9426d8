import type * as z from 'zod'
import { routineOccurrenceSchema } from '../../src/shared/records/routineOccurrence.ts'
import { stepReceiptSchema } from '../../src/shared/records/routineProgress.ts'
import { routinePreferenceSchema } from '../../src/shared/records/routines.ts'

/** A run of the calendar refresh that was due at eight; fields that follow from others are given. */
export function makeOccurrence(fields: Partial<z.input<typeof routineOccurrenceSchema>> = {}) {
  return routineOccurrenceSchema.parse({
    schemaVersion: 1,
    occurrenceId: 'run-1',
    workspaceId: 'workspace-1',
    routineIds: ['calendar-refresh'],
    definitionVersions: {},
    scheduledFor: '2030-05-01T08:00:00.000Z',
    trigger: 'scheduled',
    state: 'queued',
    startedAt: null,
    completedAt: null,
    stepReceipts: [],
    requestedProfile: null,
    effectiveProfile: null,
    fallbackReason: null,
    policyVersion: 'policy-1',
    attention: 'none',
    message: '',
    ...fields,
  })
}

/** The user's settings of the calendar refresh, made on the morning of its run. */
export function makePreference(fields: Partial<z.input<typeof routinePreferenceSchema>> = {}) {
  return routinePreferenceSchema.parse({
    schemaVersion: 1,
    workspaceId: 'workspace-1',
    routineId: 'calendar-refresh',
    enabled: true,
    schedule: { frequency: 'hourly', minute: 5 },
    runProfile: null,
    catchUpOnStartup: true,
    catchUpOnResume: true,
    initializedAt: '2030-05-01T00:00:00Z',
    updatedAt: '2030-05-01T00:00:00Z',
    ...fields,
  })
}

/** What a step did in the first minute after eight. */
export function makeStepReceipt(
  stepId: string,
  fields: Partial<z.input<typeof stepReceiptSchema>> = {},
) {
  return stepReceiptSchema.parse({
    stepId,
    title: stepId,
    outcome: 'completed',
    summary: '',
    startedAt: '2030-05-01T08:00:00.000Z',
    completedAt: '2030-05-01T08:01:00.000Z',
    repairReceiptIds: [],
    actionReceiptIds: [],
    counts: {},
    ...fields,
  })
}
