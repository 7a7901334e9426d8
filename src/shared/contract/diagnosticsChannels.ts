import * as z from 'zod'
import {
  diagnosticPreviewPageSchema,
  diagnosticPreviewSchema,
  diagnosticRecordSchema,
  diagnosticStatusSchema,
} from '../records/diagnostics.ts'
import { accepted, event, nothing, opened, request } from './channel.ts'

export const diagnosticsChannels = {
  'diagnostics.status': request(nothing, diagnosticStatusSchema),
  /** Switches detailed logging on for half an hour, or off. */
  'diagnostics.debug': request(z.object({ enabled: z.boolean() }), diagnosticStatusSchema),
  /** Prepares an export of the last hour, day or week. */
  'diagnostics.prepare': request(
    z.object({ hours: z.union([z.literal(1), z.literal(24), z.literal(168)]) }),
    diagnosticPreviewSchema,
  ),
  'diagnostics.page': request(
    z.object({ id: z.uuid(), offset: z.int().min(0).max(100_000) }),
    diagnosticPreviewPageSchema,
  ),
  /** Asks the user for a place; false when none was chosen. */
  'diagnostics.save': request(z.object({ id: z.uuid() }), z.object({ saved: z.boolean() })),
  'diagnostics.cancel': request(nothing, z.object({ cancelled: z.literal(true) })),
  'diagnostics.clear': request(nothing, diagnosticStatusSchema),
  'diagnostics.openFolder': request(nothing, opened),
  /** Takes in what the window recorded. */
  'diagnostics.record': request(
    z.object({ records: z.array(diagnosticRecordSchema).max(20) }),
    accepted,
  ),

  'diagnostics.open': event(nothing),
}
