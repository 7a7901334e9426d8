/*
 * Stores the operations that reviews applied, in one JSON file in the workspace, and compares them
 * with the documents as they are now. The answer is a test for newly proposed operations, which
 * holds when an earlier one of the same kind no longer shows in its document. It reads the file
 * once, so later calls of remember do not alter a test already handed out.
 */
import { join } from 'node:path'
import * as z from 'zod'
import type { MemoryDocument } from '../../../shared/memory/memoryDocument.ts'
import { productFolder } from '../../../shared/memory/workspaceLayout.ts'
import { keepDamagedFile } from '../../../shared/node/storage/keepDamagedFile.ts'
import { RecordFile } from '../../../shared/node/storage/RecordFile.ts'
import {
  type ProposedOperation,
  proposedOperationSchema,
} from '../../../shared/records/maintenanceDecisions.ts'
import type { MemoryRepository } from '../../../workspace/repository/MemoryRepository.ts'

const changesSchema = z.array(proposedOperationSchema)
/**
 * Beyond this number the oldest are dropped first, because new ones are appended at the end.
 */
const mostRemembered = 1000

interface Needs {
  workspace: string
  memory: Pick<MemoryRepository, 'resolveLink'>
}

/**
 * What reviews have changed by themselves. Where it is gone, the user did not want it: from then on they
 * are asked, whatever they edit meanwhile, and on their other computers, too.
 */
export class ReviewChanges {
  #file: RecordFile<typeof changesSchema>
  #memory: Needs['memory']

  constructor({ workspace, memory }: Needs) {
    const path = join(workspace, productFolder, 'maintenance', 'review-changes.json')
    this.#file = new RecordFile(path, changesSchema, { setAside: () => keepDamagedFile(path) })
    this.#memory = memory
  }

  /** Answers whether the user has taken back a change of the same kind. */
  async findTakenBack(documents: MemoryDocument[]) {
    // A change whose document is not among those given is left out, so a missing document never
    // counts as taken back.
    const gone = ((await this.#file.read()) ?? []).filter((change) => {
      const document = documents.find(({ id }) => id === change.documentId)
      return document && !this.#isThere(change, document)
    })
    return (operation: ProposedOperation) => gone.some((change) => isSameKind(change, operation))
  }

  async remember(operations: ProposedOperation[]) {
    await this.#file.update((known = []) => {
      // A newer change of the same kind replaces the older, which would otherwise look taken back
      // once overwritten.
      const others = known.filter((change) => !operations.some((one) => isSameKind(one, change)))
      return [...others, ...operations].slice(-mostRemembered)
    })
  }

  #isThere(change: ProposedOperation, document: MemoryDocument) {
    const { frontmatter, markdown, links, path } = document
    switch (change.type) {
      case 'update-fields':
        // A field that is absent equals an empty value here.
        return Object.entries(change.fields).every(
          ([name, value]) => String(frontmatter[name] ?? '') === value,
        )
      case 'append-addendum':
        return markdown.replaceAll('\r\n', '\n').includes(change.content.replaceAll('\r\n', '\n'))
      case 'link':
        return links.some(
          (link) => this.#memory.resolveLink(link, document)?.id === change.targetDocumentId,
        )
      case 'move':
        return path === change.destination.replaceAll('\\', '/')
      case 'trash':
        // If the document is here to be compared, it has left the trash again.
        return false
    }
  }
}

function isSameKind(one: ProposedOperation, other: ProposedOperation) {
  if (one.documentId !== other.documentId) return false
  // One shared field name is enough, whatever the values: status with owner matches status alone.
  if (one.type === 'update-fields' && other.type === 'update-fields')
    return Object.keys(one.fields).some((name) => Object.hasOwn(other.fields, name))
  return one.type === other.type
}
