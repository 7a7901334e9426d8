import type { EventPosition } from '../../../../shared/records/conversations.ts'

/** What another screen asks of the conversations page: the state of the navigation to it. */
export interface ConversationErrand {
  /** The user wants to write. */
  focusComposer?: boolean
  /** Parts this request from others of its kind. */
  requestId?: number
  /** The conversation of the path is opened at this message. */
  conversationSearch?: { conversationId: string; target: EventPosition | null }
  /** The user wants to talk about the priorities. */
  workingPictureConversation?: boolean
  emailThreadId?: string
  /** A text to begin with. */
  calendarPrompt?: string
}

export const composerErrand = (): ConversationErrand => ({
  focusComposer: true,
  requestId: Date.now(),
})
