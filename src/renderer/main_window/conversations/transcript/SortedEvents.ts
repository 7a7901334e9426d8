import type { RunEvent } from '../../../../shared/records/runs.ts'
import type { EventOf } from './ConversationTurnView.ts'

/** The events of one run by their type, and the steps of its work, with what was said between them. */
export class SortedEvents {
  #events: readonly RunEvent[] = []
  #byType = new Map<RunEvent['type'], RunEvent[]>()
  #steps: RunEvent[] = []
  /** Where the step of each tool call stands. */
  #places = new Map<string, number>()

  /** A run may have thousands, so those that only follow the known ones are sorted alone. */
  read(events: readonly RunEvent[]) {
    if (!this.#events.every((event, index) => event === events[index])) this.#forget()
    for (const event of events.slice(this.#events.length)) this.#add(event)
    this.#events = events
  }

  /** One of each tool call, in the place of its start. */
  get steps() {
    return [...this.#steps]
  }

  all<Type extends RunEvent['type']>(type: Type) {
    return [...(this.#byType.get(type) ?? [])] as EventOf<Type>[]
  }

  #forget() {
    this.#events = []
    this.#byType.clear()
    this.#steps = []
    this.#places.clear()
  }

  #add(event: RunEvent) {
    const alike = this.#byType.get(event.type)
    if (alike) alike.push(event)
    else this.#byType.set(event.type, [event])
    if (event.type === 'tool') this.#addCall(event)
    else if (isStep(event) || event.type === 'assistant') this.#steps.push(event)
  }

  #addCall(event: EventOf<'tool'>) {
    const place = this.#places.get(event.toolCallId)
    const known = place === undefined ? undefined : this.#steps[place]
    if (known?.type === 'tool' && known.toolName === event.toolName) {
      // Only the start may say what the call works on.
      this.#steps[place!] = { ...event, targetLabel: event.targetLabel ?? known.targetLabel }
      return
    }
    this.#places.set(event.toolCallId, this.#steps.length)
    this.#steps.push(event)
  }
}

/** What stands in the message or by itself is no step of the work. */
function isStep(event: RunEvent) {
  switch (event.type) {
    case 'user':
    case 'assistant':
    case 'artifact':
    case 'token-usage':
      return false
    case 'failed':
      return event.code === 'redirected'
    default:
      return true
  }
}
