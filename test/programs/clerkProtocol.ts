import * as z from 'zod'
import { event, request } from '../../src/shared/contract/channel.ts'

export const clerkProtocol = {
  /** Refused without a name. */
  initialize: request(z.object({ name: z.string() }), z.null()),
  introduce: request(
    z.object({ runId: z.string().optional() }),
    z.object({ name: z.string(), processId: z.int() }),
  ),
  count: {
    ...request(z.object({ to: z.int().max(100), everyMs: z.int() }), z.int()),
    progress: z.int(),
  },
  misbehave: request(
    z.object({
      how: z.enum(['refuse', 'fail', 'fill the disk', 'answer wrongly', 'crash', 'hang', 'swell']),
    }),
    z.string(),
  ),
  /** How far a count had come when nobody waited for it any more. */
  interrupted: event(z.int()),
}
