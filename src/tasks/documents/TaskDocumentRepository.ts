import { ProductError } from '../../shared/errors/ProductError.ts'
import type { DescribedDocument } from '../../shared/memory/memoryDocument.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type Obligation,
  obligationSchema,
  type StoredObligation,
} from '../../shared/records/tasks.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { normalizeCounterparty } from '../identityKeys.ts'
import { renderTaskMarkdown, renewTaskMarkdown } from './renderTaskMarkdown.ts'

export interface SavedTask {
  task: StoredObligation
  undoToken: string | null
}

interface TaskList {
  tasks: StoredObligation[]
  byId: Map<string, StoredObligation>
}

/**
 * The tasks, each in a note of the memory. So they have revisions, history and undo, and can be read
 * without Tavrin. The record in the front matter counts; wherever the note lies, it is a task.
 */
export class TaskDocumentRepository {
  #memory: MemoryRepository
  /** What each document is, for as long as it is the same. */
  #parsed = new WeakMap<DescribedDocument, StoredObligation | null>()
  #listed: ({ revision: string } & TaskList) | undefined

  constructor(memory: MemoryRepository) {
    this.#memory = memory
  }

  /** Runs work during which nobody else changes the workspace. */
  withWrite<T>(work: () => Promise<T>) {
    return this.#memory.withWrite(work)
  }

  /** Every task, by title. */
  async list() {
    return (await this.#list()).tasks
  }

  /** The task as its file is now. */
  async read(obligationId: string) {
    const document = await this.#memory.read(obligationId).catch(async (failure) => {
      // A copy of the note keeps the task from being changed, not from being read.
      const listed = await this.find(obligationId)
      if (listed && failure.code === 'conflict') return listed
      throw failure
    })
    const task = 'obligationId' in document ? document : parseStoredObligation(document)
    if (task) return task
    throw new ProductError('not-found', 'Task not found', { obligationId })
  }

  /** The task as it is listed, if it is. */
  async find(obligationId: string) {
    return (await this.#list()).byId.get(obligationId)
  }

  /**
   * The revision of a task's note that isn't listed: somebody has made a mistake in it, and may mend
   * it, or another process has just written it. Nothing when the note is gone.
   */
  async unlistedRevision(obligationId: string) {
    const look = async (read: () => Promise<DescribedDocument>) => {
      try {
        return (await read()).revision
      } catch (failure) {
        if (failure instanceof ProductError && failure.code === 'not-found') return undefined
        return sha256Hex('')
      }
    }
    return (
      (await look(() => this.#memory.readIndexed(obligationId))) ??
      (await look(() => this.#memory.readByPath(this.#pathOf(obligationId))))
    )
  }

  async create(obligation: Obligation): Promise<SavedTask> {
    const [saved] = await this.createBatch([obligation])
    return saved!
  }

  /** All or none. */
  async createBatch(obligations: Obligation[]): Promise<SavedTask[]> {
    const tasks = obligations.map(checkTask)
    const mutations = await this.#memory.createTogether(
      tasks.map((task) => ({
        kind: 'note',
        documentId: task.obligationId,
        title: task.text,
        path: this.#pathOf(task.obligationId),
        frontmatter: taskFrontmatter(task),
        markdown: renderTaskMarkdown(task),
      })),
    )
    const { byId } = await this.#list()
    const saved = mutations.map(async ({ documentId, undoToken }) => ({
      task: byId.get(documentId) ?? (await this.read(documentId)),
      undoToken,
    }))
    return Promise.all(saved)
  }

  async update(
    obligationId: string,
    expectedRevision: string,
    obligation: Obligation,
  ): Promise<SavedTask> {
    const task = checkTask(obligation)
    if (task.obligationId !== obligationId)
      throw new ProductError('validation-failed', 'Task identity cannot be changed')
    const { markdown, frontmatter } = await this.#memory.read(obligationId)
    const { data: old = task } = obligationSchema.safeParse(frontmatter.obligation)
    const { undoToken } = await this.#memory.patch({
      documentId: obligationId,
      expectedRevision,
      frontmatter: taskFrontmatter(task),
      markdown: renewTaskMarkdown(task, old, markdown),
    })
    return { task: await this.read(obligationId), undoToken }
  }

  #pathOf(obligationId: string) {
    const notes = this.#memory.manifest.folders.notes.replaceAll('\\', '/')
    return `${notes}/Obligations/${obligationId}.md`
  }

  async #list(): Promise<TaskList> {
    const revision = this.#memory.indexRevision()
    if (this.#listed?.revision === revision) return this.#listed
    const byId = new Map<string, StoredObligation>()
    const work = new LongWork()
    for (const document of await this.#memory.list()) {
      let task = this.#parsed.get(document)
      if (task === undefined) {
        if (work.isPauseDue) await work.pause()
        task = parseStoredObligation(document)
        this.#parsed.set(document, task)
      }
      if (!task) continue
      const { obligationId, relativePath } = task
      // Sync programs leave copies. The note at its own place is the task, and keeps its turn.
      if (!byId.has(obligationId) || relativePath === this.#pathOf(obligationId))
        byId.set(obligationId, task)
    }
    this.#listed = { revision, byId, tasks: [...byId.values()] }
    return this.#listed
  }
}

/** The task that a document holds, if it is one. */
export function parseStoredObligation(document: DescribedDocument): StoredObligation | null {
  const { id, revision, path, frontmatter } = document
  if (frontmatter.recordRole !== 'obligation') return null
  const { data: task } = obligationSchema.safeParse(frontmatter.obligation)
  if (task?.obligationId !== id) return null
  // With the task first, reading a field of thousands of them would take ten times as long.
  return { revision, relativePath: path, ...task }
}

function checkTask(task: Obligation) {
  return obligationSchema.parse({
    ...task,
    counterparty: normalizeCounterparty(task.counterparty),
  })
}

function taskFrontmatter(task: Obligation) {
  return { recordRole: 'obligation', artifactRole: 'canonical', obligation: task }
}
