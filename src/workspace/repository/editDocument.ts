import { ProductError } from '../../shared/errors/ProductError.ts'
import { renderFrontmatterDocument } from '../../shared/memory/frontmatter.ts'
import type { Frontmatter, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { parseFrontmatter } from '../../shared/node/memory/parseFrontmatter.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { readTextFile } from '../readTextFile.ts'
import { finishAll } from './finishAll.ts'
import { pathKey } from './memoryPaths.ts'
import { assertMutationScopeCurrent } from './mutationScope.ts'
import { assertExpectedRevision, findDocument, type OpenMemory } from './OpenMemory.ts'
import { writeTextFile } from './writeTextFile.ts'

/** A document together with the exact text of its file. */
interface EditableDocument {
  document: MemoryDocument
  text: string
}

/**
 * Rewrites a document that still is as the caller read it. While `renew` gives the new text, no other
 * edit of the document runs.
 */
export async function editDocument(
  memory: OpenMemory,
  documentId: string,
  expectedRevision: string,
  renew: (document: MemoryDocument) => string,
) {
  const { path } = findDocument(memory, documentId)
  return memory.edits.run(pathKey(path), async () => {
    const editable = await readEditable(memory, path)
    const { document } = editable
    assertExpectedRevision(document, expectedRevision)
    assertRewritable(editable)
    return rewriteDocument(memory, editable, renew(document))
  })
}

export async function readEditable(memory: OpenMemory, path: string): Promise<EditableDocument> {
  const file = await memory.folder.readEditable(path)
  if (file) return { document: await memory.index.parse(file), text: file.text }
  throw new ProductError('not-found', 'Memory document not found', { path })
}

/** Front matter that was read only in part would lose the rest when it is written anew. */
export function assertRewritable({ document, text }: EditableDocument) {
  if (parseFrontmatter(text).complete) return
  const message =
    'The front matter of this memory has mistakes. Correct it before changing this memory here.'
  throw new ProductError('validation-failed', message, { path: document.path })
}

/** Replaces the text of a document, keeps the old one, and lets the index follow. */
export async function rewriteDocument(
  memory: OpenMemory,
  editable: EditableDocument,
  newText: string,
) {
  const { path } = editable.document
  const prepared = await replaceText(memory, editable, newText)
  const [mutation] = await finishAll([
    memory.history.confirm(prepared),
    memory.index.refreshSaved([path], [{ path, text: newText }]),
  ])
  return mutation
}

/** The same for one of many documents, which the index takes in together. */
export async function rewriteWithoutRebuild(
  memory: OpenMemory,
  editable: EditableDocument,
  newText: string,
) {
  return memory.history.confirm(await replaceText(memory, editable, newText))
}

/** Fails when another program is faster. */
async function replaceText(
  { folder, history }: OpenMemory,
  { document, text }: EditableDocument,
  newText: string,
) {
  const { id: documentId, path, revision } = document
  const file = await folder.locate(path)
  const preparing = history.prepare({
    documentId,
    operation: 'write',
    beforePath: path,
    afterPath: path,
    beforeRevision: revision,
    afterRevision: sha256Hex(newText),
  })
  // The disk takes its time for each file, so all are written side by side.
  const [prepared] = await finishAll([
    preparing,
    writeTextFile(file, newText, {
      meanwhile: () => history.retain(revision, text),
      beforeReplacing: async () => {
        // Replaced any earlier, the text could be lost, or its change be one that nobody knows of.
        await preparing
        const [present] = await finishAll([readTextFile(file), assertMutationScopeCurrent()])
        if (present !== text)
          throw new ProductError('conflict', 'Memory changed before it could be saved.', { path })
      },
    }),
  ])
  return prepared
}

/** The whole text of a document's file, exactly as it will be read back. */
export function documentText(frontmatter: Frontmatter, body: string) {
  // Half of an emoji, cut off by whoever made the text, is stored as a replacement character.
  return Buffer.from(renderFrontmatterDocument(frontmatter, body)).toString()
}

/** The body with a new section at its end. */
export function withAddition(body: string, addition: string) {
  return `${body.trimEnd()}\n\n${addition.trim()}\n`
}
