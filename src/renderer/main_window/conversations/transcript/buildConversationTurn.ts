import type { AssistantEvent } from '../../../../shared/conversations/messageEvents.ts'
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
  const { steps } = sorted
  const isFinished = sorted.all('completed').length + sorted.all('failed').length > 0
  const workedUntil = events.findLast(isWorkStep)?.sequence ?? -1
  return {
    runId: events[0]!.runId,
    userEvents: sorted.all('user'),
    interactions: isFinished ? [] : pendingQuestions(sorted.all('interaction')),
    ...answerOf(sorted.all('assistant'), workedUntil, isFinished),
    artifacts: uniqueArtifactEvents(sorted.all('artifact')),
    failureEvents: sorted.all('failed').filter(({ code }) => code !== 'redirected'),
    detailEvents: steps,
    partialUpdateCount: fragments,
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
    assistantText: [...texts, ...(tail ? [tail] : [])].join('\n\n'),
    assistantOccurredAt: (shown.at(-1) ?? growing.at(-1))?.occurredAt ?? null,
  }
}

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
