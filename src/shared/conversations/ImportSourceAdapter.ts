import type {
  ConversationImportSource,
  ImportCandidateQuery,
} from '../records/conversationImports.ts'
import type {
  ExtractedConversation,
  SourceCandidatePage,
  SourceContainerList,
} from './importProtocol.ts'

/** A place that conversations can be brought in from. It only reads what it finds there. */
export interface ImportSourceAdapter {
  /** Problems are told in the status and never fail. */
  inspect(): Promise<ConversationImportSource>
  listContainers(): Promise<SourceContainerList>
  /** Later answers come from a new reading. */
  refresh(): Promise<void>
  /** Only for sources that read a file of the user's choice. */
  selectFile?(path: string): Promise<void>
  list(query: ImportCandidateQuery): Promise<SourceCandidatePage>
  extract(externalConversationId: string): Promise<ExtractedConversation>
}
