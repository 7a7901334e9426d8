import type { ConversationRunEvents } from '../../../../shared/conversations/groupEventsByRun.ts'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import type { StreamedMessage } from '../../shell/state/streamedMessages.ts'
import { buildConversationTurn } from './buildConversationTurn.ts'
import type { ConversationTurnView } from './ConversationTurnView.ts'
import { type LiveRun, mergeLiveRunEvents } from './mergeLiveRunEvents.ts'
import { SortedEvents } from './SortedEvents.ts'

interface Built {
  stored: readonly RunEvent[]
  live: LiveRun
  sorted: SortedEvents
  turn: ConversationTurnView
}

interface Heard {
  runEvents: readonly RunEvent[]
  streamedMessages: readonly StreamedMessage[]
}

const nothing: RunEvent[] = []
const unheard: LiveRun = { events: nothing, messages: [] }

/** Makes the turns of a conversation; those whose runs have not changed stay as they are. */
export class TurnBuilder {
  #built = new Map<string, Built>()
  /** What was heard of the live runs so far. A list is another one when something has come. */
  #events = new Map<string, RunEvent[]>()
  #lastHeard: RunEvent | undefined

  /** @param liveRuns The runs that are followed as they go on, stored or not. */
  build(storedRuns: ConversationRunEvents[], liveRuns: Iterable<string>, heard: Heard) {
    const stored = new Map(storedRuns.map(({ runId, events }) => [runId, events]))
    const live = new Map<string, LiveRun>()
    this.#hear(new Set(liveRuns), heard.runEvents)
    for (const [runId, events] of this.#events) live.set(runId, { events, messages: [] })
    for (const message of heard.streamedMessages)
      live.get(message.event.runId)?.messages.push(message)

    const built = new Map<string, Built>()
    for (const runId of new Set([...stored.keys(), ...live.keys()])) {
      const run = this.#build(runId, stored.get(runId) ?? nothing, live.get(runId) ?? unheard)
      if (run) built.set(runId, run)
    }
    this.#built = built
    return [...built.values()].map(({ turn }) => turn)
  }

  /** Looks only at what has come since: thousands of events may be kept. */
  #hear(liveRuns: Set<string>, events: readonly RunEvent[]) {
    const added = events.slice(this.#lastHeard ? events.lastIndexOf(this.#lastHeard) + 1 : 0)
    this.#lastHeard = events.at(-1)
    const heard = new Map<string, RunEvent[]>()
    for (const runId of liveRuns) {
      const isOfRun = (event: RunEvent) => event.runId === runId
      const known = this.#events.get(runId)
      const news = (known ? added : events).filter(isOfRun)
      heard.set(runId, known && news.length === 0 ? known : [...(known ?? []), ...news])
    }
    this.#events = heard
  }

  #build(runId: string, stored: readonly RunEvent[], live: LiveRun): Built | undefined {
    const known = this.#built.get(runId)
    if (known && known.stored === stored && isSame(known.live, live)) return known
    const { events, fragments } = mergeLiveRunEvents(stored, live)
    if (events.length === 0) return undefined
    const sorted = known?.sorted ?? new SortedEvents()
    return { stored, live, sorted, turn: buildConversationTurn(events, fragments, sorted) }
  }
}

function isSame(a: LiveRun, b: LiveRun) {
  return (
    a.events === b.events &&
    a.messages.length === b.messages.length &&
    a.messages.every((message, index) => message === b.messages[index])
  )
}
