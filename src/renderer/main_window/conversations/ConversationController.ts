import { createContext, use } from 'react'
import type { ConversationListScope } from '../../../shared/records/conversations.ts'
import type { ConversationErrand } from '../shell/state/ConversationErrand.ts'
import { AiChoice } from './composer/AiChoice.ts'
import { MessageQueue } from './composer/MessageQueue.ts'
import { PrioritiesDiscussion } from './composer/PrioritiesDiscussion.ts'
import { UnsentMessage } from './composer/UnsentMessage.ts'
import type { WrittenMessage } from './composer/WrittenMessage.ts'
import { Library } from './library/Library.ts'
import { Preview } from './preview/Preview.ts'
import { Transcript } from './transcript/Transcript.ts'

/**
 * What the conversations page keeps of one workspace. Each part has a state of its own, so that a
 * typed letter draws no transcript; the others follow the transcript, which knows none of them.
 */
export class ConversationController {
  readonly transcript = new Transcript()
  readonly library = new Library(this.transcript)
  readonly queue: MessageQueue
  readonly aiChoice = new AiChoice(this.transcript)
  readonly preview = new Preview(this.transcript)
  readonly priorities = new PrioritiesDiscussion(this.transcript)
  /** Outlives the workspace: nobody should have to type a text twice. */
  readonly message: WrittenMessage
  readonly unsent: UnsentMessage

  constructor(message: WrittenMessage) {
    this.message = message
    this.queue = new MessageQueue(this.transcript, message)
    this.unsent = new UnsentMessage(this.transcript, message)
  }

  /** The text so far is not lost: it comes back like an earlier prompt. */
  startNew() {
    const { transcript, library, aiChoice, priorities, message } = this
    transcript.openNew()
    priorities.close()
    library.showActive()
    aiChoice.reset()
    message.putAside()
    message.releaseContexts()
  }

  /** Shows another part of the library; what is open belongs to the part before. */
  showScope(scope: ConversationListScope) {
    const { transcript, library, priorities, message } = this
    if (scope === library.use.getState().scope) return
    transcript.openNew()
    priorities.close()
    message.putAside()
    library.show(scope)
  }

  /** Shows all active conversations again. Their order stays. */
  resetView() {
    this.showScope('active')
    this.library.search('')
    void this.library.arrange({ lastActivity: 'any', readState: 'all' })
  }

  /** Does what another screen asks for. */
  take({
    emailThreadId,
    calendarPrompt,
    workingPictureConversation,
    focusComposer,
  }: ConversationErrand) {
    const { library, priorities, message } = this
    if (focusComposer) {
      library.stopBrowsing()
      // Nothing can be written in the archive or the trash.
      this.showScope('active')
    }
    if (workingPictureConversation) {
      this.startNew()
      void priorities.open()
    }
    // The user goes on writing after these.
    if (emailThreadId) message.begin('Help me with this email. ', emailThreadId)
    if (calendarPrompt) message.begin(`${calendarPrompt}\n`)
    if (focusComposer) message.focus()
  }

  /** Follows the application until the answer is called. */
  follow() {
    const { unsent, transcript, library, queue, aiChoice, preview, priorities, message } = this
    // What the others clear at the end of a workspace is still kept for it.
    const parts = [unsent, transcript, library, queue, aiChoice, preview, priorities, message]
    const ends = parts.map((part) => part.follow())
    return () => {
      for (const end of ends) end()
    }
  }
}

export const ConversationContext = createContext<ConversationController | null>(null)

export function useConversations() {
  const controller = use(ConversationContext)
  if (!controller) throw new Error('This belongs on the conversations page.')
  return controller
}
