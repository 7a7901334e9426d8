/*
 * Rewrites several memory files in one call, in two ways. repairTexts handles each file on its own
 * under its path key and refreshes the index once at the end. patchBatch checks the batch, then
 * has patchTogether plan every new text, prepare a history record for each, commit the files as
 * one transaction, confirm the records and refresh the index. Both compare each document with the
 * revision the caller expects before its new text is made.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSourceNote } from '../../shared/memory/documentRoles.ts'
import type { MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { assertReadExpectations } from './assertReadExpectations.ts'
import { type PatchRequest, patchedFrontmatter } from './changeDocuments.ts'
import {
  assertRewritable,
  documentText,
  readEditable,
  rewriteWithoutRebuild,
} from './editDocument.ts'
import { forAll } from './forAll.ts'
import { pathKey } from './memoryPaths.ts'
import {
  assertExpectedRevision,
  editTogether,
  type OpenMemory,
  readDocument,
} from './OpenMemory.ts'
import { commitTransaction, rollBack, type TransactionOperation } from './transactions.ts'

export interface TextRepair {
  path: string
  expectedRevision: string
  /** Gives the whole new text of the file. */
  renew(text: string): string
}

/**
 * Changes places in the texts of many files. All else in them stays as it is, also front matter that
 * has mistakes. Those done before a failure stay done.
 */
export async function repairTexts(memory: OpenMemory, repairs: TextRepair[]) {
  const mutations: MemoryMutation[] = []
  const repair = ({ path, expectedRevision, renew }: TextRepair) =>
    memory.edits.run(pathKey(path), async () => {
      const editable = await readEditable(memory, path)
      assertExpectedRevision(editable.document, expectedRevision)
      const text = renew(editable.text)
      // An unchanged text is not written and gives no mutation, so the result can be shorter than
      // the list of repairs and can't be matched to it by position.
      if (text !== editable.text)
        mutations.push(await rewriteWithoutRebuild(memory, editable, text))
    })
  try {
    await forAll(repairs, repair)
  } finally {
    // The rewrites leave the index alone. Refreshing here covers all paths at once, and also after
    // a failure, when some files may already hold their new text.
    await memory.index.refreshSaved(repairs.map(({ path }) => path))
  }
  return mutations
}

/** Applies all patches or none. A check that fails afterwards takes them back, too. */
export async function patchBatch(
  memory: OpenMemory,
  items: PatchRequest[],
  postcondition?: (mutations: MemoryMutation[]) => void | Promise<void>,
): Promise<MemoryMutation[]> {
  for (const { expectedSources } of items) await assertReadExpectations(memory, expectedSources)
  if (!items.length) return []
  // Each patch is worked out from the text on disk, so a second patch for the same document would
  // not build on the first. Two items with one id give a set of size 1, which is less than 2, and
  // the batch is refused.
  const ids = new Set(items.map(({ documentId }) => documentId))
  if (items.length > 12 || ids.size < items.length) {
    const message = 'A repair batch requires at most twelve distinct memories.'
    throw new ProductError('validation-failed', message)
  }
  const documents = await Promise.all(
    items.map(({ documentId }) => readDocument(memory, documentId)),
  )
  const paths = documents.map(({ path }) => path)
  return editTogether(memory, paths, () => patchTogether(memory, items, paths, postcondition))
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
    // The paths were looked up before editTogether was entered. If a document has moved since, its
    // old path would lead to no file or to a different document.
    if ((await readDocument(memory, item.documentId)).path !== path)
      throw new ProductError('conflict', 'Memory moved while preparing repairs.', { path })
    const editable = await readEditable(memory, path)
    const { document, text } = editable
    assertExpectedRevision(document, item.expectedRevision)
    const isOrdinary =
      ['person', 'project', 'note'].includes(document.kind) && !isSourceNote(document)
    if (!isOrdinary || item.addendum)
      throw new ProductError('unsupported', 'Batched repairs require ordinary memory patches.')
    assertRewritable(editable)
    const afterContent = documentText(patchedFrontmatter(document, item.frontmatter), item.markdown)
    // Undoing a write reads the earlier text from the history by its revision, so that text must
    // be kept before the file is replaced.
    await history.retain(document.revision, text)
    planned.push({
      documentId: document.id,
      revision: document.revision,
      operation: { path, beforeContent: text, afterContent },
    })
  }
  // Records are prepared only once every item has passed its checks, so one refused patch leaves
  // no prepared records for the others.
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
  // This stays outside the try because a failed commit already takes back its own writes. The
  // catch below is for failures after all files are written.
  await commitTransaction(folder, history, operations)
  try {
    const mutations: MemoryMutation[] = []
    for (const mutation of prepared) mutations.push(await history.confirm(mutation))
    // The index is refreshed before the postcondition runs, so a check that searches or looks up
    // documents meets the patched state.
    await index.refreshSaved(paths)
    await postcondition?.(mutations)
    return mutations
  } catch (failure) {
    // The files go back first, for the second refresh has to read the old texts again.
    await rollBack(folder, operations)
    await index.refreshSaved(paths)
    throw failure
  }
}
