/*
 * Builds the system prompt for a sample answer: a fixed task, followed by the usual communication
 * instructions.
 */
import type { RunRequest } from '../records/runRequests.ts'
import { communicationInstructions } from './communicationInstructions.ts'

/** Lets the user hear a style before saving it. */
export function communicationPreviewSystemPrompt({
  communication,
}: Pick<RunRequest, 'communication'>) {
  // Without preferences the defaults apply; overrides are not passed, so their line shows an empty
  // text.
  return `${instructions}\n${communicationInstructions(communication?.preferences)}`
}

const instructions =
  "Respond to the supplied fictional scenario as the user's thinking partner. Demonstrate these communication preferences. Do not mention the settings, make tool calls, or use personal information. Return only the sample response."
