/*
 * Imports a source through the application's own calls: it asks for the containers, lists the
 * conversations of each, applies them in batches and keeps the receipts, in which the caller can
 * then count outcomes. Containers are handled one after another, and the listing of one is
 * finished before its first batch is applied.
 */
import type { ImportReceipt } from '../../src/shared/records/conversationImports.ts'
import type { runApplication } from '../support/runApplication.ts'

type Application = Pick<ReturnType<typeof runApplication>, 'invoke'>

/** Imports all that a source offers, page after page and batch after batch as the window does. */
export async function importAll({ invoke }: Application, sourceId: string) {
  const receipts: ImportReceipt[] = []
  const { items: containers } = await invoke('runtime.conversationImports.containers', { sourceId })
  for (const { containerId } of containers) {
    const ids = await listAll({ invoke }, sourceId, containerId)
    while (ids.length > 0) {
      // The splice shortens the list that the loop tests: 250 ids go as 100, 100 and 50, and a
      // container without conversations sends no batch.
      const selections = ids.splice(0, 100).map((id) => ({ externalConversationId: id }))
      const selection = { sourceId, containerId, selections }
      receipts.push(await invoke('runtime.conversationImports.applyBatch', selection))
    }
  }
  return {
    receipts,
    /** How many conversations had one of these outcomes. */
    count: (...operations: string[]) =>
      receipts.flatMap(({ items }) => items).filter((item) => operations.includes(item.operation))
        .length,
  }
}

async function listAll({ invoke }: Application, sourceId: string, containerId: string) {
  const ids: string[] = []
  let cursor: string | null = null
  do {
    const query = { sourceId, containerId, scope: 'all' as const, cursor }
    // The type is spelled out because `cursor` leads from one page into the query for the next,
    // and TypeScript can't infer a type that depends on itself.
    const page: Awaited<ReturnType<typeof invoke<'runtime.conversationImports.list'>>> =
      await invoke('runtime.conversationImports.list', query)
    ids.push(...page.items.map((item) => item.externalConversationId))
    cursor = page.nextCursor
  } while (cursor)
  return ids
}
