import {
  type ExtractedMessage,
  maximumMessageLength,
} from '../../shared/conversations/importProtocol.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { plainImportedMessage } from '../plainImportedMessage.ts'
import { referenceContexts } from './fileReferences.ts'
import type { SessionFormat, TurnEvent } from './SessionFormat.ts'

const maximumWorkSteps = 10_000

/** The conversation as its user saw it: what he said, and each answer with the work behind it. */
export function foldTurns(events: TurnEvent[], format: SessionFormat, conversationId: string) {
  const messages: ExtractedMessage[] = []
  let userCount = 0
  let turn: TurnEvent[] | undefined
  const closeTurn = () => {
    if (turn && format.isAnswered(turn)) messages.push(...foldAnswer(turn, format))
  }
  for (const event of events) {
    if (event.role === 'assistant') {
      // Before the first question nobody was answered.
      turn?.push(event)
      continue
    }
    const said = format.readUser(event.blocks)
    // Results of tools also travel as the user's records.
    if (!said) continue
    closeTurn()
    turn = []
    messages.push({
      ...plainMessage('user', said.text, event.occurredAt),
      contexts: referenceContexts(said.labels, ++userCount, conversationId, format.reference),
    })
  }
  closeTurn()
  return messages
}

/** The last text is the answer; what the assistant said before it was progress. */
function foldAnswer(events: TurnEvent[], format: SessionFormat): ExtractedMessage[] {
  const texts = events.flatMap(({ blocks, occurredAt }) =>
    format.readAssistant(blocks).map((text) => ({ text, occurredAt })),
  )
  const answer = texts.pop()
  if (!answer) return []
  const blocks = events.flatMap((event) => event.blocks)
  const tools = new Map(
    blocks
      .filter((block) => block.type === 'tool')
      .map(({ toolCallId, toolName }) => [toolCallId, toolName]),
  )
  return [
    {
      ...plainMessage('assistant', answer.text, answer.occurredAt),
      progressText: texts
        .slice(-maximumWorkSteps)
        .map(({ text }) => cutText(text, maximumMessageLength)),
      thinkingStepCount: blocks.filter(({ type }) => type === 'thinking').length,
      tools: [...tools]
        .slice(0, maximumWorkSteps)
        .map(([toolCallId, toolName]) => ({ toolCallId, toolName })),
    },
  ]
}

function plainMessage(role: ExtractedMessage['role'], text: string, occurredAt: string) {
  return plainImportedMessage(role, cutText(text, maximumMessageLength), occurredAt)
}
