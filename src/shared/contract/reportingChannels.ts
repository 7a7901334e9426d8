/*
 * Declares the two requests by which use is reported: one carries nothing, the other a milestone
 * name and a feature.
 */
import * as z from 'zod'
import { usageEventNameSchema, usageFeatureSchema } from '../records/usageReports.ts'
import { request, strictlyNothing } from './channel.ts'

/**
 * A refusal has no form here, since accepted: false does not fit.
 */
const strictlyAccepted = z.strictObject({ accepted: z.literal(true) })

export const reportingChannels = {
  'reporting.interaction': request(strictlyNothing, strictlyAccepted),
  'reporting.milestone': request(
    z.strictObject({
      name: usageEventNameSchema.extract(['setup.started', 'result.viewed']),
      feature: usageFeatureSchema.extract([
        'setup',
        'working-picture',
        'memory.import',
        'email.triage',
      ]),
    }),
    strictlyAccepted,
  ),
}
