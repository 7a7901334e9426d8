/*
 * Declares the channels through which feedback is drafted, given attachments, submitted and
 * revised. Each request answers with the whole feedback state, so the window can replace what it
 * holds instead of working out the change.
 */
import * as z from 'zod'
import {
  FeedbackLimits,
  feedbackAttachmentSchema,
  feedbackDraftSchema,
  feedbackStateSchema,
} from '../records/feedback.ts'
import { event, request, strictlyNothing } from './channel.ts'

/**
 * An `add` request needs at least one attachment. Its upper limit counts those in this request
 * alone; the record can't see what the draft already has.
 */
export const feedbackChannels = {
  'feedback.get': request(strictlyNothing, feedbackStateSchema),
  'feedback.draft': request(feedbackDraftSchema, feedbackStateSchema),
  /** Attaches a prepared diagnostics export; null takes it off again. */
  'feedback.attach': request(
    z.strictObject({ previewId: z.string().nullable() }),
    feedbackStateSchema,
  ),
  'feedback.attachments.choose': request(strictlyNothing, feedbackStateSchema),
  'feedback.attachments.add': request(
    z.strictObject({
      attachments: z.array(feedbackAttachmentSchema).min(1).max(FeedbackLimits.count),
    }),
    feedbackStateSchema,
  ),
  'feedback.attachments.remove': request(z.strictObject({ id: z.uuid() }), feedbackStateSchema),
  'feedback.submit': request(strictlyNothing, feedbackStateSchema),
  /** Takes a submission that failed back into the draft. */
  'feedback.revise': request(z.strictObject({ id: z.uuid() }), feedbackStateSchema),

  'feedback.open': event(strictlyNothing),
}
