/*
 * Wires the import of conversations from elsewhere. Each location that is found gets a worker
 * client, and these clients and the source for shared links feed one catalog. The coordinator
 * works with that catalog and the same importer and store, keeps its receipts in the user data
 * folder, and reports progress to the window.
 */
import { ClaudeSharedLinkSource } from '../../../conversations/import/ClaudeSharedLinkSource.ts'
import { ConversationImportCoordinator } from '../../../conversations/import/ConversationImportCoordinator.ts'
import { ConversationImporter } from '../../../conversations/import/ConversationImporter.ts'
import { ConversationImportWorkerClient } from '../../../conversations/import/ConversationImportWorkerClient.ts'
import { ImportCatalog } from '../../../conversations/import/ImportCatalog.ts'
import { ImportReceiptStore } from '../../../conversations/import/ImportReceiptStore.ts'
import { locateImportSources } from '../../../conversations/import/locateImportSources.ts'
import type { Foundations } from '../../ApplicationServices.ts'
import type { ApplicationConversations } from './startConversations.ts'

export type ApplicationConversationImports = Awaited<ReturnType<typeof startConversationImports>>

/** Brings in conversations that the user had elsewhere. */
export async function startConversationImports({
  desktop,
  shutDown,
  userData,
  sendToWindow,
  conversations,
}: Foundations & { conversations: ApplicationConversations }) {
  const { store } = conversations
  const clients = (await locateImportSources()).map(
    (location) => new ConversationImportWorkerClient(desktop.services, location),
  )
  // Two locations give two clients and three sources; with no location the shared links still
  // remain. The clients keep their own list because only they are disposed of below.
  const sources = [...clients, new ClaudeSharedLinkSource(desktop.foreignPages)]
  const importer = new ConversationImporter(conversations)
  const catalog = new ImportCatalog({ sources, store, importer })
  const coordinator = new ConversationImportCoordinator({
    catalog,
    importer,
    store,
    receipts: new ImportReceiptStore(userData('conversation-import-receipts')),
  })
  coordinator.onProgress((progress) => {
    sendToWindow('runtime.conversationImports.progress', progress)
  })
  // All clients are disposed of at the same time, and the promise waits for each to succeed. An
  // empty list resolves at once.
  shutDown.onEnd(() => Promise.all(clients.map((client) => client.dispose())))
  shutDown.onEnd(() => coordinator.close())
  return { catalog, coordinator }
}
