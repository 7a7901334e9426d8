/*
 * Turns a prepared result into a title and Markdown, read afresh from the briefing or the open
 * commitments, and throws if the revision has moved on.
 */
import type { PictureResult } from '../../../../shared/records/workingPicture.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'

export interface OpenedResult {
  title: string
  /** Markdown. */
  body: string
}

/** Reads what was prepared, as long as it is what the priorities were drawn from. */
export async function openPictureResult(result: PictureResult): Promise<OpenedResult> {
  const { id, revision } = result
  if (result.kind === 'briefing') {
    const { snapshot } = await BridgeClient.dailyBriefing(result.localDate)
    const meeting = snapshot?.meetings.find(({ meetingId }) => meetingId === id)
    // Without a snapshot there is no meeting either, so `snapshot!` is never reached with null.
    if (meeting && snapshot!.revision === revision)
      return { title: meeting.title, body: meeting.briefMarkdown }
    throw new Error(
      'This brief has changed. Refresh your priorities to open the current preparation.',
    )
  }
  const { open } = await BridgeClient.todayObligations()
  const task = open.find(({ obligationId }) => obligationId === id)
  // A task that is no longer open gives `undefined` here, which differs from the revision, so the
  // same error covers it.
  if (task?.revision !== revision)
    throw new Error('This commitment has changed. Refresh your priorities.')
  return { title: task.text, body: task.sources.map(({ label }) => label).join('\n\n') }
}
