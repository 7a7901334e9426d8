import { create } from 'zustand'
import type { ContextAttachment } from '../../../../shared/records/runProfiles.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'
import { EarlierTexts } from './EarlierTexts.ts'
import { contextKey, mergeComposerContexts, mostContexts } from './mergeComposerContexts.ts'

interface Content {
  text: string
  /** At most 10. The application holds each of them until it is sent or released. */
  contexts: ContextAttachment[]
  /** The e-mail that the message is about. */
  emailThreadId: string | null
}

export interface OutgoingMessage extends Content {
  /** The visit to the conversation in which it was sent. */
  visit: object
  /** Null for a new conversation. */
  conversationId: string | null
  /** Of the answer, unless it is queued. */
  runId: string
  sentAt: string
  /** It waits for the end of the answer under way. */
  isQueued: boolean
  /** The conversation that has got it, or null when it could not be sent. */
  arrival: Promise<string | null>
}

interface MessageState extends Content {
  /** How many requests for attachments are under way. */
  attaching: number
  /** On their way, one to a conversation. What is written meanwhile belongs to the next message. */
  outgoing: OutgoingMessage[]
  /** Could not be sent, and the user was in another conversation by then. */
  returned: { message: OutgoingMessage; reason: string | null } | null
  /** What went wrong, shown below the composer. */
  failure: string | null
  /** Raised whenever the user wants to write. */
  focusRequests: number
}

const nothing: Content = { text: '', contexts: [], emailThreadId: null }

/** The message that the user writes. */
export class WrittenMessage {
  readonly use = create<MessageState>()(() => ({
    ...nothing,
    attaching: 0,
    outgoing: [],
    returned: null,
    failure: null,
    focusRequests: 0,
  }))
  readonly #earlier = new EarlierTexts()
  /** Another one whenever the attachments go, for those that are still on their way go with them. */
  #attachments = {}

  write(text: string) {
    this.#earlier.endWalk()
    // The e-mail goes along with nothing else than the text about it.
    this.use.setState(text ? { text } : { text, emailThreadId: null })
  }

  /** Shows an earlier text. Answers whether there is one. */
  walkHistory(direction: 'older' | 'newer', selection: [number, number]) {
    const text = this.#earlier.walk(this.use.getState().text, selection, direction)
    if (text !== null) this.use.setState({ text })
    return text !== null
  }

  fail(failure: string | null) {
    this.use.setState({ failure })
  }

  focus() {
    this.use.setState(({ focusRequests }) => ({ focusRequests: focusRequests + 1 }))
  }

  /** Begins with a text that another screen has prepared. */
  begin(text: string, emailThreadId: string | null = null) {
    this.putAside()
    this.use.setState({ text, emailThreadId })
  }

  /** Makes room for another text. */
  putAside() {
    this.keep(this.use.getState().text)
    this.write('')
  }

  /** The arrow key brings the text back. */
  keep(text: string) {
    this.#earlier.addPutAside(text)
  }

  /** Files that were dropped or pasted, of which the application takes the first ones. */
  attachFiles(files: File[]) {
    const beyond = files.slice(mostContexts).map(({ name }) => name)
    return this.attach(() => BridgeClient.registerConversationFiles(files), beyond)
  }

  /** @param beyond The names of what is too much to be asked for. */
  async attach(request: () => Promise<ContextAttachment[]>, beyond: string[] = []) {
    const attachments = this.#attachments
    this.use.setState(({ attaching }) => ({ attaching: attaching + 1 }))
    try {
      const added = await request()
      if (this.#attachments === attachments) this.addContexts(added, beyond)
      else release(added)
    } catch (error) {
      this.fail(describeBridgeError(error))
    }
    this.use.setState(({ attaching }) => ({ attaching: attaching - 1 }))
  }

  addContexts(added: ContextAttachment[], beyond: string[] = []) {
    if (added.length === 0) return
    this.fail(null)
    this.#mergeContexts(this.use.getState().contexts, added, beyond)
    this.focus()
  }

  removeContext(removed: ContextAttachment) {
    this.use.setState(({ contexts }) => ({
      contexts: contexts.filter((context) => contextKey(context) !== contextKey(removed)),
    }))
    release([removed])
    this.focus()
  }

  releaseContexts() {
    this.#attachments = {}
    release(this.use.getState().contexts)
    this.use.setState({ contexts: [] })
  }

  removeEmail() {
    this.use.setState({ emailThreadId: null })
    this.focus()
  }

  /** Takes out what is written, to be sent. */
  takeOut(facts: Omit<OutgoingMessage, keyof Content | 'sentAt'>): OutgoingMessage {
    this.#earlier.endWalk()
    const { text, contexts, emailThreadId } = this.use.getState()
    const sentAt = new Date().toISOString()
    const sent = { text, contexts, emailThreadId, sentAt, ...facts }
    this.use.setState(({ outgoing }) => ({
      ...nothing,
      outgoing: [...outgoing, sent],
      failure: null,
    }))
    return sent
  }

  /** The application has the message, and lets go of its attachments itself. */
  confirmSent(sent: OutgoingMessage, prompt: string) {
    if (this.#end(sent)) this.#earlier.addSent(prompt)
  }

  /**
   * The message could not be sent.
   * @param reason Null when the user has stopped it.
   * @param isHere The user is still where it was written.
   */
  takeBack(refused: OutgoingMessage, reason: string | null, isHere: boolean) {
    if (!this.#end(refused)) return
    this.dismissReturned()
    this.use.setState({ returned: { message: refused, reason } })
    if (!isHere) return
    this.writeReturned()
    // Something else may have gone wrong since.
    this.fail([reason, this.use.getState().failure].filter(Boolean).join(' ') || null)
  }

  /** What followed a message that could not be sent stands below it. */
  putBack(sent: OutgoingMessage) {
    if (!this.#end(sent)) return
    const { text, contexts } = this.use.getState()
    this.use.setState({ text: joinTexts(text, sent.text) })
    this.#mergeContexts(contexts, sent.contexts)
  }

  /** Writes the returned message before what was written since. */
  writeReturned() {
    const { returned, text, contexts, emailThreadId } = this.use.getState()
    if (!returned) return
    const { message } = returned
    this.use.setState({
      text: joinTexts(message.text, text),
      emailThreadId: emailThreadId ?? message.emailThreadId,
      returned: null,
    })
    this.#mergeContexts(message.contexts, contexts)
  }

  dismissReturned() {
    const { returned } = this.use.getState()
    if (!returned) return
    this.keep(returned.message.text)
    release(returned.message.contexts)
    this.use.setState({ returned: null })
  }

  /** Follows a workspace, to which attachments and e-mails belong. The text stays. */
  follow() {
    const endEarlier = this.#earlier.follow()
    return () => {
      this.dismissReturned()
      // Nobody learns any more whether a message on its way has arrived.
      for (const { text } of this.use.getState().outgoing) this.keep(text)
      endEarlier()
      this.releaseContexts()
      this.use.setState({ emailThreadId: null, failure: null, outgoing: [] })
    }
  }

  /** Answers whether the message was still on its way. */
  #end(message: OutgoingMessage) {
    const { outgoing } = this.use.getState()
    this.use.setState({ outgoing: outgoing.filter((other) => other !== message) })
    return outgoing.includes(message)
  }

  #mergeContexts(known: ContextAttachment[], added: ContextAttachment[], beyond: string[] = []) {
    const { contexts, leftOut } = mergeComposerContexts(known, added)
    this.use.setState({ contexts })
    release(leftOut)
    const names = [...leftOut.map(({ label }) => label), ...beyond]
    if (names.length > 0)
      this.fail(`A message can have up to 10 attachments. Left out: ${names.join(', ')}.`)
  }
}

export function joinTexts(first: string, second: string) {
  return [first, second].filter(Boolean).join('\n')
}

export function release(contexts: ContextAttachment[]) {
  if (contexts.length === 0) return
  // The application forgets them anyway when it ends.
  BridgeClient.releaseConversationContexts(contexts.map(({ id }) => id)).catch(() => {})
}
