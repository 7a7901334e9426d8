import * as z from 'zod'
import { backgroundOperationStateSchema } from '../records/backgroundOperation.ts'
import { utcDateTimeSchema } from '../records/scalars.ts'
import { windowSettingsSchema } from '../records/windowSettings.ts'
import { knownManifestSchema } from '../records/workspaceManifest.ts'
import { event, nothing, request } from './channel.ts'

/**
 * What every new page asks and hears before it shows anything. They stand apart from their families,
 * whose records would hold it up.
 */
export const startChannels = {
  'settings.get': request(nothing, windowSettingsSchema),
  /** Path and manifest are null while no workspace is open. */
  'workspace.current': request(
    nothing,
    z.object({
      path: z.string().nullable(),
      manifest: knownManifestSchema.nullable(),
      /** Where the workspace lies, or lay, that should be open and isn't. */
      lastPath: z.string().nullish(),
      /** Why it could not be opened. */
      failure: z.string().optional(),
    }),
  ),
  'settings.background.changed': event(backgroundOperationStateSchema),
  'app.windowForeground.changed': event(z.strictObject({ foreground: z.boolean() })),
  'diagnostics.changed': event(z.object({ debugUntil: utcDateTimeSchema.nullable() })),
}
