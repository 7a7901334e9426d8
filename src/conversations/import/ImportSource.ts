import type { ImportSourceAdapter } from '../../shared/conversations/ImportSourceAdapter.ts'
import type { ImportLocator, ImportPreview } from '../../shared/records/conversationImports.ts'

/** A source as the main process sees it. Most of them read in a process of their own. */
export interface ImportSource extends ImportSourceAdapter {
  readonly sourceId: string
  readonly displayName: string
  /** What the user sees of a conversation that is not imported. */
  preview(externalConversationId: string): Promise<ImportPreview>
  /** Only for sources whose conversations are named by an address. Answers the conversation's id. */
  resolveLocator?(locator: ImportLocator): Promise<string>
}
