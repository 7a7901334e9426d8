import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSourceNote } from '../../shared/memory/documentRoles.ts'
import type { Frontmatter, MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { assertReadExpectations } from './assertReadExpectations.ts'
import { type PatchRequest, patchedFrontmatter } from './changeDocuments.ts'
import { assertRewritable, documentText, readEditable, rewriteDocument } from './editDocument.ts'
import { pathKey } from './memoryPaths.ts'
import { assertExpectedRevision, type OpenMemory, readDocument } from './OpenMemory.ts'
import { commitTransaction, rollBack, type TransactionOperation } from './transactions.ts'

export interface PathRepairRequest {
  path: string
  expectedRevision: string
  /** The whole new front matter. */
  frontmatter: Frontmatter
  markdown: string
}

/** Rewrites a document that its id cannot name, for instance because two documents share it. */
export function repairByPath(memory: OpenMemory, request: PathRepairRequest) {
  return memory.edits.run(pathKey(request.path), async () => {
    const editable = await readEditable(memory, request.path)
    const { id: currentId } = editable.document
    assertExpectedRevision(editable.document, request.expectedRevision)
    const wanted = request.frontmatter.id
    const id = typeof wanted === 'string' ? wanted : currentId
    if (id !== currentId && (!id || memory.index.documents.isReserved(id)))
      throw new ProductError('conflict', 'The replacement identity is already in use.')
    const frontmatter = { ...request.frontmatter, id, updatedAt: new Date().toISOString() }
    const text = documentText(frontmatter, request.markdown)
    return rewriteDocument(memory, editable, text)
  })
}

/** Applies all patches or none. A check that fails afterwards takes them back, too. */
export async function patchBatch(
  memory: OpenMemory,
  items: PatchRequest[],
  postcondition?: (mutations: MemoryMutation[]) => void | Promise<void>,
): Promise<MemoryMutation[]> {
  for (const { expectedSources } of items) await assertReadExpectations(memory, expectedSources)
  if (!items.length) return []
  const ids = new Set(items.map(({ documentId }) => documentId))
  if (items.length > 12 || ids.size < items.length) {
    const message = 'A repair batch requires at most twelve distinct memories.'
    throw new ProductError('validation-failed', message)
  }
  const documents = await Promise.all(
    items.map(({ documentId }) => readDocument(memory, documentId)),
  )
  const paths = documents.map(({ path }) => path)
  const work = () => patchTogether(memory, items, paths, postcondition)
  // In one order everywhere: two batches must never wait for each other.
  return paths
    .map(pathKey)
    .sort()
    .reduceRight((inner, key) => () => memory.edits.run(key, inner), work)()
}

async function patchTogether(
  memory: OpenMemory,
  items: PatchRequest[],
  paths: string[],
  postcondition?: (mutations: MemoryMutation[]) => void | Promise<void>,
) {
  const { folder, history, index } = memory
  const planned: { documentId: string; revision: string; operation: TransactionOperation }[] = []
  for (const [position, item] of items.entries()) {
    const path = paths[position]!
    if ((await readDocument(memory, item.documentId)).path !== path)
      throw new ProductError('conflict', 'Memory moved while preparing repairs.', { path })
    const { document, text } = await readEditable(memory, path)
    assertExpectedRevision(document, item.expectedRevision)
    const isOrdinary =
      ['person', 'project', 'note'].includes(document.kind) && !isSourceNote(document)
    if (!isOrdinary || item.addendum)
      throw new ProductError('unsupported', 'Batched repairs require ordinary memory patches.')
    assertRewritable(memory, document)
    const afterContent = documentText(patchedFrontmatter(document, item.frontmatter), item.markdown)
    await history.retain(document.revision, text)
    planned.push({
      documentId: document.id,
      revision: document.revision,
      operation: { path, beforeContent: text, afterContent },
    })
  }
  const prepared = []
  for (const { documentId, revision, operation } of planned)
    prepared.push(
      await history.prepare({
        documentId,
        operation: 'write',
        beforePath: operation.path,
        afterPath: operation.path,
        beforeRevision: revision,
        afterRevision: sha256Hex(operation.afterContent),
      }),
    )
  const operations = planned.map(({ operation }) => operation)
  await commitTransaction(folder, history, operations)
  try {
    const mutations: MemoryMutation[] = []
    for (const mutation of prepared) mutations.push(await history.confirm(mutation))
    await index.refreshSaved(paths)
    await postcondition?.(mutations)
    return mutations
  } catch (failure) {
    await rollBack(folder, operations)
    await index.refreshSaved(paths)
    throw failure
  }
}
