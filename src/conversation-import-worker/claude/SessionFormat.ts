import type { ContentBlock } from './contentBlocks.ts'

/** One record of a session that says something. */
export interface TurnEvent {
  uuid: string
  role: 'user' | 'assistant'
  occurredAt: string
  /** Shared by the records that carry the parts of one message. */
  messageId?: string
  blocks: ContentBlock[]
}

/** How one program writes its sessions: records on lines, which become turns of a conversation. */
export interface SessionFormat {
  /** Nothing for a record that says nothing. `startedAt` is the session's. */
  readEvent(record: Record<string, unknown>, startedAt: string): Omit<TurnEvent, 'uuid'> | undefined
  /** What the user said; nothing for a record that only carries results of tools. */
  readUser(blocks: ContentBlock[]): { text: string; labels: string[] } | undefined
  /** The texts of one assistant record. */
  readAssistant(blocks: ContentBlock[]): string[]
  /** Whether a turn's records came to an answer. */
  isAnswered(events: TurnEvent[]): boolean
  /** What references to files are made of. */
  reference: { idPrefix: string; detail: string }
  refusals: { tooLarge: string; tooManyRecords: string }
}
