import { pathExists } from '../../shared/node/storage/pathExists.ts'
import type { ConversationImportSource } from '../../shared/records/conversationImports.ts'

/** Says whether a program's sessions are here. Without a folder, nobody knows where they would be. */
export async function inspectFolder(
  root: string | null,
  description: Pick<ConversationImportSource, 'sourceId' | 'displayName'>,
  messages: Record<ConversationImportSource['status'], string>,
): Promise<ConversationImportSource> {
  const status = !root ? 'unsupported' : (await pathExists(root)) ? 'available' : 'unavailable'
  return { ...description, status, message: messages[status] }
}
