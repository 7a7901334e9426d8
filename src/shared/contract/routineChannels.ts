/*
 * Pairs the channel names for routines with the schemas of what passes over them: a request has
 * one for its input and one for its answer, an event only one for what it tells. Starting a run,
 * retrying it and refreshing a decision answer with an occurrence, and later calls name a run by
 * its occurrenceId. Decisions are settled one at a time by decisionId, or prepared, applied and
 * undone as a batch.
 */
import * as z from 'zod'
import {
  decisionBatchPlanSchema,
  decisionBatchProgressSchema,
  decisionBatchRequestSchema,
  decisionBatchResultSchema,
  decisionDispositionSchema,
  maintenanceDecisionPageSchema,
  maintenanceDecisionQuerySchema,
  maintenanceDecisionSchema,
} from '../records/maintenanceDecisions.ts'
import { routineOccurrenceSchema } from '../records/routineOccurrence.ts'
import {
  routineHistoryClearResultSchema,
  routineHistoryPageSchema,
  routineHistoryQuerySchema,
  routineOverviewSchema,
  routineProgressEventSchema,
  routineQueueViewSchema,
  routineStateChangedSchema,
  routineTrackingResetResultSchema,
} from '../records/routineOverview.ts'
import {
  issueDismissalSchema,
  routineActivityPageSchema,
  routineActivityQuerySchema,
  routineStorageStatusSchema,
} from '../records/routineStorage.ts'
import {
  routineIdSchema,
  routinePreferencePatchSchema,
  routinePreferenceSchema,
} from '../records/routines.ts'
import { calendarDateSchema, hexDigestSchema } from '../records/scalars.ts'
import { trimmedText } from '../records/trimmedText.ts'
import { cancelled, event, nothing, request, strictlyNothing } from './channel.ts'

/**
 * Names one run for retry, cancel, lookup and the open event. The lookup may answer null, so a
 * caller has to expect an id that leads to no run.
 */
const occurrence = z.object({ occurrenceId: z.string().min(1) })
/**
 * Undo takes this as it is and resolve extends it, so both drop unknown keys. Refresh spreads the
 * shape into a strict object instead, which refuses them, and there expectedRevision is required.
 */
const decision = z.object({ decisionId: z.string().min(1) })

/**
 * The defaults are filled in before the refinement runs, so a rebuild without targetIds is tested
 * with an empty list and refused. The length is tested before the first entry is read, which is
 * what makes the non-null assertion hold. For example, 'daily-briefing' with rebuild and
 * ['2030-05-02'] passes, while two dates, or the same date under another routine, fail. Without
 * rebuild the target ids need not be dates.
 */
const runNowSchema = z
  .object({
    routineId: routineIdSchema,
    /** Build the result anew instead of from saved results. */
    rebuild: z.boolean().optional(),
    targetIds: z.array(trimmedText(200)).max(100).default([]),
  })
  .refine(
    ({ routineId, rebuild, targetIds }) =>
      !rebuild ||
      (routineId === 'daily-briefing' &&
        targetIds.length === 1 &&
        /^\d{4}-\d{2}-\d{2}$/.test(targetIds[0]!)),
    'Rebuild requires one Daily Briefing date',
  )

/**
 * Undoing from the history can only answer undone: true, so a failure has to reach the caller as a
 * failed request, whereas dismissing an issue may answer false. Applying and undoing a batch share
 * both schemas, so a change to either affects both directions.
 */
export const routineChannels = {
  'routines.overview': request(nothing, routineOverviewSchema),
  'routines.queue': request(strictlyNothing, routineQueueViewSchema),
  'routines.preference.update': request(
    routinePreferencePatchSchema.extend({ routineId: routineIdSchema }),
    routinePreferenceSchema,
  ),
  'routines.runNow': request(runNowSchema, routineOccurrenceSchema),
  /** Tries a run again, or one step of it. */
  'routines.retry': request(
    occurrence.extend({ stepId: z.string().min(1).max(120).optional() }),
    routineOccurrenceSchema,
  ),
  'routines.cancel': request(occurrence, cancelled),
  'routines.occurrence': request(occurrence, routineOccurrenceSchema.nullable()),
  'routines.issue.dismiss': request(issueDismissalSchema, z.object({ dismissed: z.boolean() })),
  'routines.tracking.reset': request(strictlyNothing, routineTrackingResetResultSchema),
  'routines.state.changed': event(routineStateChangedSchema),
  'routines.progress': event(routineProgressEventSchema),
  /** Shows one run. */
  'routines.open': event(occurrence),

  'routines.storage.status': request(strictlyNothing, routineStorageStatusSchema),
  'routines.storage.recheck': request(strictlyNothing, routineStorageStatusSchema),
  'routines.storage.changed': event(routineStorageStatusSchema),

  'routines.history': request(routineHistoryQuerySchema, routineHistoryPageSchema),
  /** What one run did. */
  'routines.history.inspect': request(routineActivityQuerySchema, routineActivityPageSchema),
  'routines.history.undo': request(
    z.object({ token: z.string().min(1).max(8000) }),
    z.strictObject({ undone: z.literal(true) }),
  ),
  'routines.history.clear': request(strictlyNothing, routineHistoryClearResultSchema),

  'routines.decisions': request(maintenanceDecisionQuerySchema, maintenanceDecisionPageSchema),
  'routines.decision.resolve': request(
    decision.extend({
      expectedRevision: hexDigestSchema.optional(),
      disposition: decisionDispositionSchema.extract([
        'accepted',
        'leave-as-is',
        'deferred',
        'resolved-elsewhere',
      ]),
      rationale: z.string().max(2000).optional(),
      deferUntil: calendarDateSchema.optional(),
    }),
    maintenanceDecisionSchema,
  ),
  'routines.decision.undo': request(decision, maintenanceDecisionSchema),
  /** Has the recommendation checked against the memory of today. */
  'routines.decision.refresh': request(
    z.strictObject({ ...decision.shape, expectedRevision: hexDigestSchema }),
    routineOccurrenceSchema,
  ),
  /** Which decisions can be applied together. */
  'routines.decisions.prepare': request(strictlyNothing, decisionBatchPlanSchema),
  'routines.decisions.apply': request(decisionBatchRequestSchema, decisionBatchResultSchema),
  'routines.decisions.undo': request(decisionBatchRequestSchema, decisionBatchResultSchema),
  'routines.decisions.progress': event(decisionBatchProgressSchema),
}
