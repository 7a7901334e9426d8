import { z } from 'zod'
import {
  diagnosticPreviewPageSchema,
  diagnosticPreviewSchema,
  diagnosticRecordSchema,
  diagnosticStatusSchema,
} from '../records/diagnostics.ts'
import { utcDateTimeSchema } from '../records/scalars.ts'
import { accepted, event, nothing, opened, request, saved } from './channel.ts'

const preview = z.object({ id: z.uuid() })

export const diagnosticsChannels = {
  'diagnostics.status': request(nothing, diagnosticStatusSchema),
  /** Switches detailed logging on or off. */
  'diagnostics.setDebug': request(z.object({ enabled: z.boolean() }), diagnosticStatusSchema),
  'diagnostics.clear': request(nothing, diagnosticStatusSchema),
  'diagnostics.openFolder': request(nothing, opened),
  /** Takes over records that were made in the window. */
  'diagnostics.record': request(
    z.object({ records: z.array(diagnosticRecordSchema).max(20) }),
    accepted,
  ),

  /** Prepares an export of the last hour, day or week for the user to look through. */
  'diagnostics.prepare': request(
    z.object({ hours: z.literal([1, 24, 168]) }),
    diagnosticPreviewSchema,
  ),
  'diagnostics.preview': request(
    preview.extend({ offset: z.int().min(0).max(100_000) }),
    diagnosticPreviewPageSchema,
  ),
  'diagnostics.save': request(preview, saved),
  'diagnostics.cancel': request(nothing, z.object({ cancelled: z.literal(true) })),

  'diagnostics.changed': event(z.object({ debugUntil: utcDateTimeSchema.nullable() })),
  'diagnostics.open': event(nothing),
}
