import * as z from 'zod'
import { routineProblemSchema } from '../../records/routineProgress.ts'
import { routineIdSchema } from '../../records/routines.ts'
import { countSchema, utcDateTimeSchema } from '../../records/scalars.ts'

/** Tells the routine store that a turn of a run has stopped before its end. */
export const dispatchInterruptionSchema = z
  .object({
    occurrenceId: z.string().min(1),
    workspaceId: z.string().min(1),
    generation: countSchema,
    turn: countSchema,
    stoppedAt: utcDateTimeSchema,
    /** Takes the place of the turn's execution token, so that the turn can't write any more. */
    fenceToken: z.uuid(),
    reason: z.enum([
      'timeout',
      'user-cancelled',
      'foreground-requested',
      'setup-paused',
      'scheduler-stopped',
      'runtime-cancelled',
      'dispatch-failed',
    ]),
    failures: z.partialRecord(routineIdSchema, routineProblemSchema).optional(),
  })
  .refine(
    ({ reason, failures }) =>
      (reason === 'dispatch-failed') === Object.keys(failures ?? {}).length > 0 &&
      (reason === 'dispatch-failed' || failures === undefined),
    'Dispatch failure evidence must match its interruption reason.',
  )
export type DispatchInterruption = z.infer<typeof dispatchInterruptionSchema>
