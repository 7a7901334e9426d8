import { toMemorySummary } from '../../../../shared/memory/documentText.ts'
import { BridgeClient } from '../client/BridgeClient.ts'
import { useAppStore } from '../state/AppStore.ts'

/** Shows a document that was just made, without reading a large memory anew. */
export async function listNewDocument(documentId: string) {
  const { applyMemoryChanges, loadDocuments } = useAppStore.getState()
  try {
    const document = toMemorySummary(await BridgeClient.readMemory(documentId))
    applyMemoryChanges([{ type: 'added', document }])
  } catch {
    // It exists all the same; whatever is wrong shows itself in the shell.
    await loadDocuments()
  }
}
