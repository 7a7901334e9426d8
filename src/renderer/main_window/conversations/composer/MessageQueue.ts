import { create } from 'zustand'
import type { QueuedMessage } from '../../../../shared/records/conversations.ts'
import type { Transcript } from '../transcript/Transcript.ts'

interface QueueState {
  messages: QueuedMessage[]
}

/** What waits to be sent into the open conversation. */
export class MessageQueue {
  readonly use = create<QueueState>()(() => ({ messages: [] }))
  readonly #transcript: Transcript

  constructor(transcript: Transcript) {
    this.#transcript = transcript
  }

  follow() {
    return this.#transcript.use.subscribe((now, before) => {
      if (now.conversationId !== before.conversationId) this.use.setState({ messages: [] })
    })
  }
}
