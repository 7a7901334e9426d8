import { ProductError, SupportingMemoryChangedError } from '../../shared/errors/ProductError.ts'
import { isLeftAlone } from '../../shared/health/isLeftAlone.ts'
import { isFinalizedMeeting } from '../../shared/memory/documentRoles.ts'
import { setFrontmatterFields } from '../../shared/memory/editFrontmatter.ts'
import type { DescribedDocument, MemoryMutation } from '../../shared/memory/memoryDocument.ts'
import type { ProposedOperation } from '../../shared/records/maintenanceDecisions.ts'
import type { ReadExpectation } from '../../shared/records/memoryChanges.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { lineEndOf, withRelation } from '../judgments/applyOperation.ts'

/** Reads documents as they are now, or as they are indexed. */
export interface DocumentReader {
  read(documentId: string): Promise<DescribedDocument>
}

interface ProposalOptions {
  mostChanges: number
  /** Only the user may choose that a memory goes to the trash. */
  mayTrash?: boolean
  /** The documents on which the proposal rests. */
  expectedSources?: ReadExpectation[]
  signal?: AbortSignal
}

/**
 * Makes the proposed changes, or none. Fails with a `SupportingMemoryChangedError` when a document is no
 * longer as it was judged. Only the places that a change concerns are written: all else in the files
 * stays as the user wrote it.
 */
export async function applyProposals(
  memory: MemoryRepository,
  operations: ProposedOperation[],
  { mostChanges, mayTrash = false, ...options }: ProposalOptions,
): Promise<MemoryMutation[]> {
  if (operations.length > mostChanges)
    throw refusal("The proposed maintenance changes exceed this routine's mutation budget")
  return memory.withWrite(async () => {
    // All of them first, so that hardly anything has to be taken back.
    for (const operation of operations) await checkProposal(memory, operation, mayTrash)
    const mutations: MemoryMutation[] = []
    try {
      for (const operation of operations) {
        options.signal?.throwIfAborted()
        mutations.push(...(await apply(memory, operation)))
      }
    } catch (failure) {
      await takeBackChanges(memory, mutations, failure)
      throw failure
    }
    return mutations
  }, options)
}

/** Fails unless the document is as it was judged, and may be changed in this way. */
export async function checkProposal(
  memory: DocumentReader,
  operation: ProposedOperation,
  mayTrash = false,
) {
  const document = await readCurrent(memory, operation)
  const { kind, frontmatter } = document
  assertMayAlter(document)
  if (isLeftAlone(document))
    throw refusal('Maintenance routines cannot change task identity, evidence, or lifecycle state')
  const isAddition = operation.type === 'append-addendum'
  if (kind === 'journal' && !isAddition)
    throw refusal('Journal memory accepts maintenance addenda only')
  // However the user writes it: nobody looks over a review's shoulder.
  const status = String(frontmatter.status).toLowerCase()
  if (isFinalizedMeeting(kind, { ...frontmatter, status }) && !isAddition)
    throw refusal('Finalized Meeting memory accepts maintenance addenda only')
  if (operation.type === 'link') assertMayAlter(await memory.read(operation.targetDocumentId))
  if (operation.type === 'move' && !isControlledPath(operation.destination))
    throw new ProductError('invalid-path', 'Routine destination is outside controlled memory')
  if (operation.type === 'trash' && !mayTrash)
    throw refusal('Ambiguous deletion requires a user decision')
}

async function readCurrent(
  memory: DocumentReader,
  { documentId, expectedRevision }: ProposedOperation,
) {
  const document = await memory.read(documentId).catch((failure) => {
    const isGone = failure instanceof ProductError && failure.code === 'not-found'
    throw isGone ? new SupportingMemoryChangedError() : failure
  })
  if (document.revision !== expectedRevision) throw new SupportingMemoryChangedError()
  return document
}

function assertMayAlter({ kind, path }: DescribedDocument) {
  if (kind === 'instruction' || !isControlledPath(path))
    throw refusal('Routine judgment cannot alter instructions, policy, or internal state')
}

/** Whether a path lies in the memory, and not where instructions and records of the system are. */
function isControlledPath(path: string) {
  const normalized = path.replaceAll('\\', '/')
  return (
    !normalized.startsWith('/') &&
    !normalized.split('/').includes('..') &&
    !/^(now\.md$|claude\.md$|\.tav\/)/i.test(normalized)
  )
}

async function apply(memory: MemoryRepository, operation: ProposedOperation) {
  const document = await readCurrent(memory, operation)
  const { id, path, revision } = document
  const rewrite = (renew: (text: string) => string) =>
    memory.repairTexts([{ path, expectedRevision: revision, renew }])
  switch (operation.type) {
    case 'update-fields':
      return rewrite((text) => setFrontmatterFields(text, operation.fields))
    case 'append-addendum':
      return rewrite((text) => withAddendum(text, operation.content))
    case 'link': {
      const target = await memory.read(operation.targetDocumentId)
      const isLinked = document.links.some(
        (link) => memory.resolveLink(link, document)?.id === target.id,
      )
      return isLinked ? [] : rewrite((text) => withRelation(text, document, target))
    }
    case 'move':
      return [await memory.move(id, operation.destination, revision)]
    case 'trash':
      return [await memory.trash(id, revision)]
  }
}

function withAddendum(text: string, content: string) {
  const lineEnd = lineEndOf(text)
  const section = ['## Maintenance addendum', '', ...content.trim().split(/\r?\n/), '']
  return text + lineEnd.repeat(/\n$/.test(text) ? 1 : 2) + section.join(lineEnd)
}

/** Undoes what was changed before the failure. Fails when any of it has to stay. */
export async function takeBackChanges(
  memory: MemoryRepository,
  mutations: MemoryMutation[],
  cause: unknown,
) {
  const tokens = mutations.flatMap(({ undoToken }) => undoToken ?? []).reverse()
  const undone = await memory.undoUnchanged(tokens).catch(() => undefined)
  if (undone && !undone.kept.length) return
  const message = 'Some changes may remain. Review the affected memory before trying again.'
  throw new ProductError('uncertain-outcome', message, {}, { cause })
}

function refusal(message: string) {
  return new ProductError('policy-blocked', message)
}
