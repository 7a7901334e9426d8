import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import type { Transcript } from '../transcript/Transcript.ts'
import { release, type WrittenMessage } from './WrittenMessage.ts'

/** Whoever types goes on in a moment. */
const saveDelay = 300

/**
 * Keeps what is written for the next start of the application, which brings it back into the
 * conversation that it was written in.
 */
export class UnsentMessage {
  readonly #transcript: Transcript
  readonly #written: WrittenMessage
  /** The conversation for which the message is kept; null is a new one, undefined none. */
  #place: string | null | undefined
  #nextSave: ReturnType<typeof setTimeout> | undefined

  constructor(transcript: Transcript, written: WrittenMessage) {
    this.#transcript = transcript
    this.#written = written
  }

  follow() {
    const ends = [
      this.#written.use.subscribe((now, before) => {
        if (now.text !== before.text || now.contexts !== before.contexts) this.#saveSoon()
      }),
      this.#transcript.use.subscribe((now, before) => {
        if (now.visit !== before.visit) void this.#bringBack()
        // A new conversation has begun, and the next message belongs to it.
        else if (now.conversationId !== before.conversationId) this.#saveSoon()
      }),
      () => clearTimeout(this.#nextSave),
    ]
    void this.#bringBack()
    return () => {
      for (const end of ends) end()
    }
  }

  #saveSoon() {
    clearTimeout(this.#nextSave)
    const { conversationId } = this.#transcript.use.getState()
    // Without a key store nothing is kept, as the library says.
    this.#nextSave = setTimeout(() => this.#save(conversationId).catch(() => {}), saveDelay)
  }

  async #save(conversationId: string | null) {
    const { text, contexts } = this.#written.use.getState()
    const before = this.#place
    this.#place = this.#isEmpty() ? undefined : conversationId
    if (before !== undefined && before !== this.#place)
      await BridgeClient.saveUnsentMessage({ conversationId: before, text: '', contexts: [] })
    if (this.#place !== undefined)
      await BridgeClient.saveUnsentMessage({ conversationId, text, contexts })
  }

  async #bringBack() {
    const { visit, conversationId } = this.#transcript.use.getState()
    if (!this.#isEmpty()) return
    // What was sent a moment ago may still be kept, and must not be offered again.
    await this.#save(conversationId).catch(() => {})
    const kept = await BridgeClient.unsentMessage(conversationId).catch(() => null)
    if (!kept) return
    // The user may have gone on, or begun to write.
    if (this.#transcript.visit !== visit || !this.#isEmpty()) return release(kept.contexts)
    this.#place = conversationId
    this.#written.use.setState(kept)
  }

  #isEmpty() {
    const { text, contexts } = this.#written.use.getState()
    return text === '' && contexts.length === 0
  }
}
