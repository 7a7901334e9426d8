/*
 * Gives the window access to the memory documents: listing, counting, searching, reading and
 * changing them. Tasks are kept as documents too, but may not be changed here, so the handlers
 * that change a document by its id read it first and refuse if it is a task. Restoring and undoing
 * work with a token from an earlier change and have no such check.
 */
import { listIssues } from '../../health/listIssues.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { activeProjects } from '../../shared/memory/activeProjects.ts'
import { declaresTask } from '../../shared/memory/documentRoles.ts'
import { toSummary } from '../../shared/memory/indexedDocument.ts'
import type {
  Frontmatter,
  IndexedDocument,
  MemoryKind,
} from '../../shared/memory/memoryDocument.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import type { ShellState } from '../ShellState.ts'
import { explainingFolderFailures } from '../workspace/workspaceFailure.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface MemoryChannelNeeds {
  shell: ShellState
  memory: MemoryRepository
}

export function registerMemoryChannels(
  given: RegisterChannel,
  { shell, memory }: MemoryChannelNeeds,
) {
  const register = explainingFolderFailures(given, shell.workspace)
  // The request names only an id, so the role has to be read from the stored document. Callers
  // must await this before they write, or the refusal would come too late.
  const refuseTaskDocument = async (documentId: string) => {
    const { frontmatter } = await memory.read(documentId)
    if (frontmatter.recordRole === 'obligation') refuseTask()
  }

  register('memory.list', async ({ kind }) => (await memory.list(kind)).map(toSummary))
  register('memory.counts', async () => countMemory(await memory.list()))
  register('memory.read', ({ documentId }) => memory.read(documentId))
  register('memory.search', (query) => memory.search(query))
  register('memory.validate', () => listIssues(shell.workspace.require('health')))

  register('memory.create', (request) => {
    // Nothing is stored yet, so only the given frontmatter can make this a task.
    refuseTaskFrontmatter(request.frontmatter)
    return memory.create(request)
  })
  register('memory.patch', async (request) => {
    // Both checks are needed: this one protects a document that already is a task, the next keeps
    // an ordinary document from being turned into one.
    await refuseTaskDocument(request.documentId)
    refuseTaskFrontmatter(request.frontmatter)
    return memory.patch(request)
  })
  register('memory.verify', async (request) => {
    await refuseTaskDocument(request.documentId)
    // `method` stands after the spread, so a value in the request cannot replace it.
    return memory.verify({ ...request, method: 'user-review' })
  })
  register('memory.link', async ({ sourceId, targetId, expectedRevision }) => {
    // Only the source is checked; a task may be the target of a link.
    await refuseTaskDocument(sourceId)
    return memory.link(sourceId, targetId, expectedRevision)
  })
  register('memory.trash', async ({ documentId, expectedRevision }) => {
    await refuseTaskDocument(documentId)
    return memory.trash(documentId, expectedRevision)
  })
  register('memory.restore', ({ undoToken }) => memory.restore(undoToken))
  register('memory.undo', ({ undoToken }) => memory.undo(undoToken))
}

function countMemory(documents: IndexedDocument[]) {
  const countOf = (kind: MemoryKind) =>
    documents.filter((document) => document.kind === kind).length
  // Links are summed over the documents that hold them: two documents with three links and one
  // give 4, and two that link to each other count as 2.
  return {
    activeProjects: activeProjects(documents).length,
    people: countOf('person'),
    meetings: countOf('meeting'),
    links: documents.reduce((sum, { links }) => sum + links.length, 0),
  }
}

/** A task has more to it than its document, such as its place in the ledger. */
function refuseTaskFrontmatter(frontmatter?: Frontmatter) {
  if (declaresTask(frontmatter)) refuseTask()
}

function refuseTask(): never {
  throw new ProductError('policy-blocked', 'Tasks must be changed through the task controls.')
}
