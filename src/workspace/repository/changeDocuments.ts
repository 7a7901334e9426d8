/*
 * Changes single documents: their text, front matter, links, trust and place. Each change names
 * the revision that the caller has read, and an outdated one is refused instead of overwriting
 * newer work. Changes of content go through `editDocument`, which is given a function that makes
 * the new text from the current document; adding a link is a patch with a section made for it. A
 * move leaves the content alone, so it does its own locking, history and refresh of the index.
 * Where nothing would change, the answer is an unchanged result.
 */
import { mkdir, rename } from 'node:fs/promises'
import { dirname } from 'node:path'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isFinalizedMeeting } from '../../shared/memory/documentRoles.ts'
import type { Frontmatter, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { memoryLinkText } from '../../shared/memory/memoryLinkText.ts'
import { readMemoryTrust } from '../../shared/memory/memoryTrust.ts'
import type { ReadExpectation } from '../../shared/records/memoryChanges.ts'
import { assertReadExpectations } from './assertReadExpectations.ts'
import { assertPathIsFree } from './documentPlaces.ts'
import { documentText, editDocument, withAddition } from './editDocument.ts'
import { unchangedResult } from './MutationHistory.ts'
import { normalizeMemoryPath, pathKey } from './memoryPaths.ts'
import { assertMutationScopeCurrent } from './mutationScope.ts'
import {
  assertExpectedRevision,
  findDocument,
  type OpenMemory,
  readDocument,
  readDocumentByPath,
} from './OpenMemory.ts'

export interface PatchRequest {
  documentId: string
  expectedRevision: string
  markdown: string
  /** Fields to set; the others stay. */
  frontmatter?: Frontmatter
  /** Adds the text as a dated section in place of rewriting the body. */
  addendum?: boolean
  /**
   * Other documents that the new text relies on. If one of them has changed or is gone, the patch
   * is refused; without any, nothing is checked.
   */
  expectedSources?: ReadExpectation[]
}

/**
 * The sources are checked first, then the kind and state of the document inside the edit, where
 * throwing means that there is no new text. The journal rule comes before `addendum` is looked at,
 * so a journal refuses addenda too and grows through `append` instead.
 */
export async function patch(memory: OpenMemory, request: PatchRequest) {
  await assertReadExpectations(memory, request.expectedSources)
  const { documentId, expectedRevision, markdown, addendum } = request
  return editDocument(memory, documentId, expectedRevision, (document) => {
    if (document.kind === 'journal')
      throw new ProductError('unsupported', 'Journal records are append-only')
    // Judged by the stored front matter, not by the fields of the request: a patch that finalizes
    // a meeting may still rewrite its body.
    if (!addendum && isFinalizedMeeting(document.kind, document.frontmatter))
      throw new ProductError('unsupported', 'Finalized meetings accept addenda, not rewrites')
    const section = `## Addendum — ${new Date().toISOString()}\n\n${markdown.trim()}`
    const body = addendum ? withAddition(document.markdown, section) : markdown
    return documentText(patchedFrontmatter(document, request.frontmatter), body)
  })
}

/** The front matter with some fields set. Id and kind stay what they are, whoever guessed them. */
export function patchedFrontmatter(document: MemoryDocument, fields: Frontmatter = {}) {
  // The order matters: later fields win, so a request can set `city` but neither `id` nor `type`.
  return {
    ...document.frontmatter,
    ...fields,
    id: document.id,
    type: document.kind,
    schemaVersion: 1,
    updatedAt: new Date().toISOString(),
  }
}

export function append(
  memory: OpenMemory,
  documentId: string,
  text: string,
  expectedRevision: string,
) {
  return editDocument(memory, documentId, expectedRevision, ({ frontmatter, markdown }) =>
    documentText(
      { ...frontmatter, updatedAt: new Date().toISOString() },
      withAddition(markdown, text),
    ),
  )
}

/** Adds a link to another document, unless there is one. */
export async function link(
  memory: OpenMemory,
  sourceId: string,
  targetId: string,
  expectedRevision: string,
  expectedTargetRevision?: string,
) {
  const source = await readDocument(memory, sourceId)
  assertExpectedRevision(source, expectedRevision)
  const target = await readDocument(memory, targetId)
  if (expectedTargetRevision !== undefined) assertExpectedRevision(target, expectedTargetRevision)
  // Links are compared by the document they lead to, since the same one may be written as a path
  // or as an id.
  const isLinked = source.links.some(
    (text) => memory.index.links.resolve(text, source)?.id === target.id,
  )
  if (isLinked) return unchangedResult(source)

  const section = `## Related\n\n- ${memoryLinkText(target)}`
  const isMeeting = source.kind === 'meeting'
  const { projects } = source.frontmatter
  // A missing or null `projects` starts a new list, and a list is extended without duplicates. Any
  // other value is left as it is, and the link then stands in the body only.
  const joinsProject =
    isMeeting && target.kind === 'project' && (projects == null || Array.isArray(projects))
  // A meeting gets the section as an addendum, which works even when it is finalized; other kinds
  // get their whole body back with the section added. The target is passed on with its revision
  // and path, so the link is refused if the target changes or moves after it was read above.
  return patch(memory, {
    documentId: sourceId,
    expectedRevision,
    expectedSources: [{ documentId: target.id, revision: target.revision, path: target.path }],
    addendum: isMeeting,
    markdown: isMeeting ? section : withAddition(source.markdown, section),
    ...(joinsProject && {
      frontmatter: { projects: [...new Set([...(projects ?? []), target.id])] },
    }),
  })
}

export interface VerificationRequest {
  documentId: string
  expectedRevision: string
  method: 'user-review' | 'agent-source-check'
  evidence?: string
}

/** Notes in a document that the user accepted it, or that a trusted source confirms it. */
export async function verify(memory: OpenMemory, request: VerificationRequest) {
  const { documentId, expectedRevision, method } = request
  // Trimmed before it is judged, so a single space becomes empty and fails as evidence of a check.
  const evidence = request.evidence?.trim()
  const isCheck = method === 'agent-source-check'
  if (isCheck && !evidence) {
    const message = 'Agent corroboration requires evidence from a trusted source'
    throw new ProductError('validation-failed', message)
  }
  if (evidence && evidence.length > 2000)
    throw new ProductError('validation-failed', 'Verification evidence is too long')

  const current = await readDocument(memory, documentId)
  // Comes before the answer that nothing changes, so a caller with an outdated revision hears of
  // it in either case.
  assertExpectedRevision(current, expectedRevision)
  const known = readMemoryTrust(current)?.status
  // Trust goes from none to accepted to corroborated. An accepted document can still be
  // corroborated, but a second review adds nothing, and nothing goes beyond corroborated.
  if (known === 'corroborated' || (!isCheck && known === 'accepted'))
    return unchangedResult(current)

  return editDocument(memory, documentId, expectedRevision, ({ frontmatter, markdown }) => {
    // The old fields are taken out before new ones are set. A review by the user sets no
    // `verified`, so one from before would otherwise stay.
    const { verified, verification, memoryTrust, ...others } = frontmatter
    const now = new Date().toISOString()
    const proof = evidence ? { evidence } : {}
    const status = isCheck ? 'corroborated' : 'accepted'
    const trust = {
      ...(isCheck && { verified: true }),
      memoryTrust: { status, basis: method, assessedAt: now, ...proof },
      verification: { method, verifiedAt: now, ...proof },
    }
    return documentText({ ...others, ...trust, updatedAt: now }, markdown)
  })
}

export async function move(
  memory: OpenMemory,
  documentId: string,
  destination: string,
  expectedRevision: string,
) {
  // Called for its check only: `moveFile` locates the destination again, but without the rules for
  // new names.
  await memory.folder.locateNew(destination)
  return moveFile(memory, findDocument(memory, documentId).path, destination, expectedRevision)
}

/** Also brings a document back to a name that nobody would give it here. */
export function moveFile(
  memory: OpenMemory,
  path: string,
  destination: string,
  expectedRevision: string,
) {
  const { folder, history, index } = memory
  // Reading, checking and renaming run as one task under the key of the old path, so the revision
  // is checked against what is then moved.
  return memory.edits.run(pathKey(path), async () => {
    const document = await readDocumentByPath(memory, path)
    assertExpectedRevision(document, expectedRevision)
    const afterPath = normalizeMemoryPath(destination)
    const from = await folder.locate(path)
    const to = await folder.locate(afterPath)
    await assertPathIsFree(memory, afterPath, 'The destination already exists', path)
    // Renaming creates no folders, and with `recursive` it is no error if they exist.
    await mkdir(dirname(to), { recursive: true })
    const { revision } = document
    // Noted before the file moves and confirmed after, so the history knows of a move that is cut
    // short. Both revisions are the same because the content doesn't change.
    const prepared = await history.prepare({
      documentId: document.id,
      operation: 'move',
      beforePath: document.path,
      afterPath,
      beforeRevision: revision,
      afterRevision: revision,
    })
    await assertMutationScopeCurrent()
    // Asked again because the steps since the first check take time, and `rename` can replace an
    // existing file without an error.
    await assertPathIsFree(memory, afterPath, 'The destination already exists', path)
    await rename(from, to)
    const mutation = await history.confirm(prepared)
    // Both paths are refreshed, the old one to forget the document there and the new one to find
    // it. The caller gets its result only after that.
    await index.refreshSaved([document.path, afterPath])
    return mutation
  })
}
