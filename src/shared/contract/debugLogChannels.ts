import * as z from 'zod'
import { utcDateTimeSchema } from '../records/scalars.ts'
import { event } from './channel.ts'

/** Apart from the rest of its family, since every new page hears it. */
export const debugLogChannels = {
  'diagnostics.changed': event(z.object({ debugUntil: utcDateTimeSchema.nullable() })),
}
