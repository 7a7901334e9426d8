import type { ConversationRunEvents } from '../../../../shared/conversations/groupEventsByRun.ts'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import type { StreamedMessage } from '../../shell/state/streamedMessages.ts'
import { buildConversationTurn } from './buildConversationTurn.ts'
import type { ConversationTurnView } from './ConversationTurnView.ts'
import { type LiveRun, mergeLiveRunEvents } from './mergeLiveRunEvents.ts'

interface Built {
  stored: readonly RunEvent[]
  live: LiveRun
  turn: ConversationTurnView
}

interface Heard {
  runEvents: readonly RunEvent[]
  streamedMessages: readonly StreamedMessage[]
}

const nothing: RunEvent[] = []

/** Makes the turns of a conversation; those whose runs have not changed stay as they are. */
export class TurnBuilder {
  #built = new Map<string, Built>()

  /** @param liveRuns The runs that are followed as they go on, stored or not. */
  build(storedRuns: ConversationRunEvents[], liveRuns: Iterable<string>, heard: Heard) {
    const stored = new Map(storedRuns.map(({ runId, events }) => [runId, events]))
    const live = new Map<string, LiveRun>()
    for (const runId of liveRuns) live.set(runId, { events: [], messages: [] })
    for (const event of heard.runEvents) live.get(event.runId)?.events.push(event)
    for (const message of heard.streamedMessages)
      live.get(message.event.runId)?.messages.push(message)

    const built = new Map<string, Built>()
    for (const runId of new Set([...stored.keys(), ...live.keys()])) {
      const run = this.#build(
        runId,
        stored.get(runId) ?? nothing,
        live.get(runId) ?? { events: [], messages: [] },
      )
      if (run) built.set(runId, run)
    }
    this.#built = built
    return [...built.values()].map(({ turn }) => turn)
  }

  #build(runId: string, stored: readonly RunEvent[], live: LiveRun): Built | undefined {
    const known = this.#built.get(runId)
    if (known && known.stored === stored && isSame(known.live, live)) return known
    const { events, fragments } = mergeLiveRunEvents(stored, live)
    if (events.length === 0) return undefined
    return { stored, live, turn: buildConversationTurn(events, fragments) }
  }
}

/** Events only come at the end, and the oldest go. */
function isSame(a: LiveRun, b: LiveRun) {
  return (
    a.events.length === b.events.length &&
    a.events.at(-1) === b.events.at(-1) &&
    a.messages.length === b.messages.length &&
    a.messages.every((message, index) => message === b.messages[index])
  )
}
