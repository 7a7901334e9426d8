import * as z from 'zod'
import { countSchema } from './scalars.ts'

/** What the user chose for the time when no window is open. */
export const backgroundPreferencesSchema = z.strictObject({ startAtLogin: z.boolean() })

export const backgroundOperationStateSchema = z.strictObject({
  /** Grows with each change, so that a late answer never replaces a newer one. */
  revision: countSchema,
  preferences: backgroundPreferencesSchema,
  routinesPaused: z.boolean(),
  /** What the computer says of starting the application at login. */
  login: z.strictObject({
    supported: z.boolean(),
    enabled: z.boolean(),
    requiresApproval: z.boolean(),
    launchedAtLogin: z.boolean(),
  }),
  /** The application can stay without a window, for the user can reach it from the system's panel. */
  residentReady: z.boolean(),
  issue: z
    .enum(['login-approval', 'login-mismatch', 'login-unavailable', 'controls-unavailable'])
    .nullable(),
})
export type BackgroundOperationState = z.infer<typeof backgroundOperationStateSchema>
