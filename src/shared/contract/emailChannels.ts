/*
 * Declares the channels that show email threads and draft replies to them. All requests about one
 * thread build on the same record, and both generating and changing a draft answer with the draft.
 * The change event carries no data, so a listener has to ask for the view again.
 */
import * as z from 'zod'
import {
  draftEditRequestSchema,
  emailThreadDetailSchema,
  emailTriageViewSchema,
  replyDraftSchema,
  replyModeSchema,
} from '../records/emailTriage.ts'
import { event, opened, request, saved, strictlyNothing } from './channel.ts'

/**
 * Strict, and `extend` keeps it so: an unknown key is refused here and in the longer requests.
 */
const thread = z.strictObject({ threadId: z.string().min(1).max(1000) })

export const emailChannels = {
  'email.triage.get': request(strictlyNothing, emailTriageViewSchema),
  'email.triage.changed': event(strictlyNothing),

  'email.thread.get': request(thread, emailThreadDetailSchema),
  /** Reads the whole thread from its mailbox. */
  'email.thread.read': request(thread, emailThreadDetailSchema),
  'email.thread.dismiss': request(thread.extend({ dismissed: z.boolean() }), saved),
  'email.thread.open': request(thread, opened),

  'email.draft.generate': request(thread.extend({ mode: replyModeSchema }), replyDraftSchema),
  'email.draft.edit': request(draftEditRequestSchema, replyDraftSchema),
  /** Saves the draft into the mailbox; it is never sent. */
  'email.draft.save': request(
    thread.extend({ expectedRevision: z.string().min(1) }),
    replyDraftSchema,
  ),
}
