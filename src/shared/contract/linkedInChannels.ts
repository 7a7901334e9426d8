/*
 * Declares two sets of channels, one for LinkedIn messages and one for the content view, which run
 * in parallel. Both can be read, configured, given an account and refreshed, and three of their
 * entries are the very same objects. The change events carry no data, so a listener asks again
 * with the `get` of its own set.
 */
import * as z from 'zod'
import { contentPulseViewSchema } from '../records/contentPulse.ts'
import { contentPulsePreferencesSchema } from '../records/contentPulsePreferences.ts'
import {
  linkedInEditRequestSchema,
  linkedInMessagesPreferencesSchema,
  linkedInMessagesStateSchema,
  linkedInReadinessSchema,
  linkedInUrlSchema,
} from '../records/linkedIn.ts'
import { routineOccurrenceSchema } from '../records/routineOccurrence.ts'
import { countSchema } from '../records/scalars.ts'
import { event, opened, request, saved, strictlyNothing } from './channel.ts'

/**
 * Selecting takes the same record in both sets, but each answers with its own state or view.
 */
const account = z.strictObject({ profileUrl: linkedInUrlSchema })
/** Refreshing looks at the browser again. */
const readiness = request(z.strictObject({ refresh: z.boolean() }), linkedInReadinessSchema)
/**
 * Answers with a routine occurrence and not with the refreshed data, which has to be read
 * separately.
 */
const refresh = request(strictlyNothing, routineOccurrenceSchema)
/** Without an address, LinkedIn's first page. */
const open = request(z.strictObject({ url: linkedInUrlSchema.nullable() }), opened)

/**
 * A change to a shared entry reaches both sets. The content set also asks for `expectedRevision`
 * when it is configured or cleared, so the caller has to know which revision it is changing.
 */
export const linkedInChannels = {
  'linkedin.get': request(strictlyNothing, linkedInMessagesStateSchema),
  'linkedin.status': readiness,
  'linkedin.configure': request(linkedInMessagesPreferencesSchema, linkedInMessagesStateSchema),
  'linkedin.select': request(account, linkedInMessagesStateSchema),
  'linkedin.refresh': refresh,
  'linkedin.edit': request(linkedInEditRequestSchema, linkedInMessagesStateSchema),
  'linkedin.open': open,
  'linkedin.changed': event(strictlyNothing),

  'linkedin.content.get': request(strictlyNothing, contentPulseViewSchema),
  'linkedin.content.status': readiness,
  'linkedin.content.configure': request(
    z.strictObject({ settings: contentPulsePreferencesSchema, expectedRevision: countSchema }),
    contentPulseViewSchema,
  ),
  'linkedin.content.select': request(account, contentPulseViewSchema),
  'linkedin.content.refresh': refresh,
  'linkedin.content.clear': request(
    z.strictObject({ account: linkedInUrlSchema, expectedRevision: countSchema }),
    contentPulseViewSchema,
  ),
  'linkedin.content.export': request(strictlyNothing, saved),
  'linkedin.content.open': open,
  'linkedin.content.changed': event(strictlyNothing),
}
