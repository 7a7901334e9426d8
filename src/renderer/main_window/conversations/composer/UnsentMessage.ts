import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import type { Transcript } from '../transcript/Transcript.ts'
import { mergeComposerContexts } from './mergeComposerContexts.ts'
import { joinTexts, type OutgoingMessage, release, type WrittenMessage } from './WrittenMessage.ts'

type Unsent = Pick<OutgoingMessage, 'text' | 'contexts'>

const nothing: Unsent = { text: '', contexts: [] }

/**
 * Keeps what is written for the next start of the application, which brings it back into the
 * conversation that it was written in. Each letter is told at once: the next may be a quit.
 */
export class UnsentMessage {
  readonly #transcript: Transcript
  readonly #written: WrittenMessage
  /** By conversation; null is a new one. */
  #kept = new Map<string | null, Unsent>()

  constructor(transcript: Transcript, written: WrittenMessage) {
    this.#transcript = transcript
    this.#written = written
  }

  follow() {
    const ends = [
      this.#written.use.subscribe((now, before) => {
        const members = ['text', 'contexts', 'returned'] as const
        if (members.some((member) => now[member] !== before[member])) this.#keep()
      }),
      this.#transcript.use.subscribe((now, before) => {
        if (now.visit !== before.visit) void this.#bringBack()
        // A new conversation has begun, and the next message belongs to it.
        else if (now.conversationId !== before.conversationId) this.#keep()
      }),
    ]
    void this.#bringBack()
    return () => {
      for (const end of ends) end()
    }
  }

  #keep() {
    const before = this.#kept
    this.#kept = this.#unsent()
    for (const conversationId of new Set([...before.keys(), ...this.#kept.keys()])) {
      const { text, contexts } = this.#kept.get(conversationId) ?? nothing
      const known = before.get(conversationId)
      if (text === known?.text && contexts === known.contexts) continue
      const references = contexts.map(({ thumbnail: _, ...reference }) => reference)
      // A workspace that is being closed takes nothing more.
      BridgeClient.saveUnsentMessage({ conversationId, text, contexts: references }).catch(() => {})
    }
  }

  /** The application itself looks after what is being sent. */
  #unsent() {
    const { text, contexts, returned } = this.#written.use.getState()
    const { conversationId } = this.#transcript.use.getState()
    const unsent = new Map<string | null, Unsent>()
    if (returned) unsent.set(returned.message.conversationId, returned.message)
    const before = unsent.get(conversationId)
    const written = { text, contexts }
    if (!isEmpty(written)) unsent.set(conversationId, before ? join(before, written) : written)
    return unsent
  }

  async #bringBack() {
    const { visit, conversationId } = this.#transcript.use.getState()
    // It is in the field already, or waits to be written again.
    if (this.#kept.has(conversationId)) return
    const kept = await BridgeClient.unsentMessage(conversationId).catch(() => null)
    if (!kept || isEmpty(kept)) return
    const isHere = this.#transcript.visit === visit
    if (isHere && isEmpty(this.#written.use.getState())) return this.#written.use.setState(kept)
    release(kept.contexts)
    // What the user has brought along takes its place, but the arrow key brings it back.
    if (isHere) this.#written.keep(kept.text)
  }
}

function join(first: Unsent, second: Unsent): Unsent {
  const { contexts } = mergeComposerContexts(first.contexts, second.contexts)
  return { text: joinTexts(first.text, second.text), contexts }
}

function isEmpty({ text, contexts }: Unsent) {
  return text === '' && contexts.length === 0
}
