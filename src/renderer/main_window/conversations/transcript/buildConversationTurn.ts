import { isForeignRunId } from '../../../../shared/conversations/importRunId.ts'
import type { AssistantEvent } from '../../../../shared/conversations/messageEvents.ts'
import { writtenMessages } from '../../../../shared/conversations/writtenMessages.ts'
import type { ArtifactReference, RunEvent } from '../../../../shared/records/runs.ts'
import type { ConversationTurnView, EventOf } from './ConversationTurnView.ts'
import { SortedEvents } from './SortedEvents.ts'
import { turnActivityLabel } from './turnActivityLabel.ts'

/**
 * Whether a message is read while it is written. An answer appears as a whole, and only what follows
 * it grows; `return true` lets every answer grow.
 */
function growsInSight(fragment: AssistantEvent, hasAnswer: boolean) {
  return hasAnswer && fragment.itemId !== undefined
}

/**
 * Makes a turn of one run's events.
 * @param fragments How many were streamed, of which the events hold those of a message as one.
 * @param sorted Those of the same run's events that were known before.
 */
export function buildConversationTurn(
  events: readonly RunEvent[],
  fragments: number,
  sorted = new SortedEvents(),
): ConversationTurnView {
  sorted.read(events)
  const isFinished = sorted.all('completed').length + sorted.all('failed').length > 0
  const workedUntil = events.findLast(isWorkStep)?.sequence ?? -1
  const { shown, ...answer } = answerOf(sorted.all('assistant'), workedUntil, isFinished)
  const earlier = new Map(
    (isFinished ? writtenMessages(events) : sorted.all('assistant').filter(isWhole))
      .filter((message) => !shown.includes(message as AssistantEvent) && message.text.trim())
      .map((message) => [message.sequence, message]),
  )
  // What isn't in the answer stands where it was said.
  const steps = sorted.steps.flatMap((step) =>
    step.type === 'assistant' ? (earlier.get(step.sequence) ?? []) : step,
  )
  const isInAnswer = ({ itemId, sequence }: AssistantEvent) =>
    shown.some((message) =>
      itemId === undefined ? message.sequence > sequence : message.itemId === itemId,
    )
  const wasStreamed =
    !isForeignRunId(events[0]!.runId) &&
    sorted.all('assistant').some((message) => message.partial && isInAnswer(message))
  return {
    runId: events[0]!.runId,
    userEvents: sorted.all('user'),
    interactions: isFinished ? [] : pendingQuestions(sorted.all('interaction')),
    ...answer,
    artifacts: uniqueArtifactEvents(sorted.all('artifact')),
    failureEvents: sorted.all('failed').filter(({ code }) => code !== 'redirected'),
    detailEvents: steps,
    partialUpdateCount: wasStreamed ? fragments : 0,
    active: !isFinished,
    activityLabel: isFinished ? 'View work' : turnActivityLabel(events.at(-1), steps),
  }
}

function answerOf(messages: AssistantEvent[], workedUntil: number, isFinished: boolean) {
  const finals = messages.filter((message) => !message.partial)
  const answers = finals.filter(({ assistantPhase }) => assistantPhase !== 'commentary')
  // What was said before the assistant went back to work gives way to what it says afterwards.
  const later = answers.filter(({ sequence }) => sequence > workedUntil)
  const shown = later.length > 0 ? later : answers

  const isWhole = ({ itemId, sequence }: AssistantEvent) =>
    itemId === undefined
      ? finals.some((message) => message.sequence > sequence)
      : finals.some((message) => message.itemId === itemId)
  const growing = messages.filter(
    (message) =>
      !isFinished &&
      message.partial &&
      message.sequence > workedUntil &&
      growsInSight(message, shown.length > 0) &&
      !isWhole(message),
  )
  const texts = shown.map(({ text }) => text.trim()).filter(Boolean)
  const tail = growing.map(({ text }) => text).join('')
  return {
    shown,
    assistantText: [...texts, ...(tail ? [tail] : [])].join('\n\n'),
    assistantOccurredAt: (shown.at(-1) ?? growing.at(-1))?.occurredAt ?? null,
  }
}

const isWhole = ({ partial }: AssistantEvent) => !partial

const isWorkStep = ({ type }: RunEvent) =>
  type === 'tool' || type === 'policy' || type === 'action' || type === 'receipt'

/** The last state of each question. */
function pendingQuestions(events: EventOf<'interaction'>[]) {
  return latestOfEach(events, ({ requestId }) => requestId).filter(
    ({ state }) => state === 'pending',
  )
}

function uniqueArtifactEvents(events: EventOf<'artifact'>[]) {
  return latestOfEach(events, ({ artifact }) => artifactKey(artifact))
}

/** The same for each version of a document. */
function artifactKey(artifact: ArtifactReference) {
  if (!('artifactKind' in artifact))
    return `library:${artifact.itemId}:${JSON.stringify(artifact.locator)}`
  return artifact.artifactKind === 'file'
    ? `file:${artifact.artifactId}`
    : `memory:${artifact.documentId}`
}

/** Of each thing the last event, in the place of its first. */
function latestOfEach<Event>(events: Event[], keyOf: (event: Event) => string) {
  return [...new Map(events.map((event) => [keyOf(event), event])).values()]
}
