import { create } from 'zustand'
import type { ContextAttachment } from '../../../../shared/records/runProfiles.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'

interface MessageState {
  text: string
  /** At most 10. The application holds each of them until it is sent or released. */
  contexts: ContextAttachment[]
  /** The e-mail that the message is about. */
  emailThreadId: string | null
  /** What went wrong with it, shown below the composer. */
  failure: string | null
  /** Raised whenever the user wants to write. */
  focusRequests: number
}

/** The message that the user writes. */
export class WrittenMessage {
  readonly use = create<MessageState>()(() => ({
    text: '',
    contexts: [],
    emailThreadId: null,
    failure: null,
    focusRequests: 0,
  }))

  write(text: string) {
    this.use.setState({ text })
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
    this.use.setState({ text: '', emailThreadId: null })
  }

  /** Attachments belong to their workspace. */
  follow() {
    return () => {
      this.releaseContexts()
      this.use.setState({ emailThreadId: null, failure: null })
    }
  }

  releaseContexts() {
    const { contexts } = this.use.getState()
    if (contexts.length === 0) return
    this.use.setState({ contexts: [] })
    // The application forgets them anyway when it ends.
    BridgeClient.releaseConversationContexts(contexts.map(({ id }) => id)).catch(() => {})
  }
}
