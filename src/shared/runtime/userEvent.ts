/*
 * Turns the start of a run into the content of a user event: the prompt as its text, the contexts
 * that may be shown, and the requested profile if there is one. The fields common to a run's
 * events are left to runEventStamp.
 */
import { contextAttachmentSchema } from '../records/runProfiles.ts'
import type { RunRequest } from '../records/runRequests.ts'
import type { RunEventContent } from './runEventStamp.ts'

/** What a conversation shows of the message that began a run. */
export function userEvent({
  prompt,
  contexts = [],
  runConfiguration,
}: Pick<RunRequest, 'prompt' | 'contexts' | 'runConfiguration'>): RunEventContent {
  // Internal contexts are dropped before the rest is parsed; one without a visibility is kept.
  // Without a runConfiguration the key runProfile is absent, not undefined.
  return {
    type: 'user',
    text: prompt,
    contexts: contexts
      .filter(({ visibility }) => visibility !== 'internal')
      .map((attachment) => contextAttachmentSchema.parse(attachment)),
    ...(runConfiguration && { runProfile: runConfiguration.requested }),
  }
}
