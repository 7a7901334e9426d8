import { create } from 'zustand'
import type { QueuedMessage } from '../../../../shared/records/conversations.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { decodeBridgeError, describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { LatestQuestion } from '../library/LatestQuestion.ts'
import type { Transcript } from '../transcript/Transcript.ts'
import { joinTexts, type WrittenMessage } from './WrittenMessage.ts'

interface QueueState {
  messages: QueuedMessage[]
  /** All are shown, not only the first ones. */
  isExpanded: boolean
  editing: { id: string; text: string } | null
  /** The message that takes the place of the answer under way. */
  guiding: string | null
  /** The next message is being sent. */
  isStarting: boolean
}

/** What waits to be sent into the open conversation. */
export class MessageQueue {
  readonly use = create<QueueState>()(() => ({
    messages: [],
    isExpanded: false,
    editing: null,
    guiding: null,
    isStarting: false,
  }))
  readonly #transcript: Transcript
  readonly #written: WrittenMessage
  readonly #question = new LatestQuestion()

  constructor(transcript: Transcript, written: WrittenMessage) {
    this.#transcript = transcript
    this.#written = written
  }

  async refresh() {
    const { conversationId } = this.#transcript.use.getState()
    if (!conversationId) return
    const signal = this.#question.ask()
    try {
      const { turns } = await BridgeClient.queuedConversationTurns(conversationId)
      if (!signal.aborted) {
        this.#returnEdit(turns)
        this.#show(turns)
      }
    } catch (error) {
      if (!signal.aborted) this.#written.fail(describeBridgeError(error))
    }
  }

  setExpanded(isExpanded: boolean) {
    this.use.setState({ isExpanded })
  }

  edit({ id, prompt }: QueuedMessage) {
    this.use.setState({ editing: { id, text: prompt } })
  }

  writeEdit(text: string) {
    this.use.setState(({ editing }) => ({ editing: editing && { ...editing, text } }))
  }

  cancelEdit() {
    this.use.setState({ editing: null })
  }

  async saveEdit() {
    const { editing } = this.use.getState()
    if (!editing) return
    const isSaved = await this.#change(() =>
      BridgeClient.updateQueuedConversationTurn(editing.id, editing.text),
    )
    if (isSaved && this.use.getState().editing === editing) this.cancelEdit()
  }

  remove(messageId: string) {
    return this.#change(() => BridgeClient.removeQueuedConversationTurn(messageId))
  }

  /** Sends the message now, in place of the answer under way. */
  async guide(messageId: string) {
    this.use.setState({ guiding: messageId })
    // It comes below the answer, which may be longer than the window.
    this.#transcript.isAtEnd = true
    if (await this.#try(() => BridgeClient.guideConversationNow(messageId))) return
    this.use.setState({ guiding: null })
  }

  async runNext() {
    const { visit } = this.#transcript
    const { conversationId } = this.#transcript.use.getState()
    if (!conversationId || this.use.getState().isStarting) return
    this.use.setState({ isStarting: true })
    await this.#change(async () => {
      const run = await BridgeClient.runNextQueuedConversationTurn(conversationId)
      await this.#transcript.showStarted(run, visit)
    })
    if (this.#transcript.visit === visit) this.use.setState({ isStarting: false })
  }

  follow() {
    const ends = [
      this.#transcript.use.subscribe((now, before) => {
        if (now.conversationId === before.conversationId) return
        this.#question.cancel()
        this.#show([])
        this.use.setState({ isExpanded: false, isStarting: false })
        void this.refresh()
      }),
      BridgeClient.onConversationQueueChanged(({ conversationId }) => {
        if (conversationId === this.#transcript.use.getState().conversationId) void this.refresh()
      }),
      () => this.#question.cancel(),
      () => this.#show([]),
    ]
    return () => {
      for (const end of ends) end()
    }
  }

  /** A message that went while it was edited went with its old words: the new ones can still be sent. */
  #returnEdit(messages: QueuedMessage[]) {
    const { editing, messages: before } = this.use.getState()
    if (!editing || messages.some(({ id }) => id === editing.id)) return
    const wasChanged = before.find(({ id }) => id === editing.id)?.prompt !== editing.text
    if (wasChanged) this.#written.write(joinTexts(editing.text, this.#written.use.getState().text))
    this.cancelEdit()
  }

  #show(messages: QueuedMessage[]) {
    const { editing } = this.use.getState()
    const isWaiting = messages.some(({ id }) => id === editing?.id)
    // The user has left the conversation, but what they have just written is not lost.
    if (editing && !isWaiting) this.#written.keep(editing.text)
    this.use.setState({ messages, editing: isWaiting ? editing : null, guiding: null })
  }

  /** Answers whether it worked. */
  async #change(request: () => Promise<unknown>) {
    const isDone = await this.#try(request)
    await this.refresh()
    return isDone
  }

  async #try(request: () => Promise<unknown>) {
    this.#written.fail(null)
    try {
      await request()
      return true
    } catch (error) {
      // The user has stopped what was only beginning.
      const isStopped = decodeBridgeError(error).code === 'cancelled'
      if (!isStopped) this.#written.fail(describeBridgeError(error))
      return false
    }
  }
}
