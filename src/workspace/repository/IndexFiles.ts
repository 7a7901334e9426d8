import { access, readFile, stat } from 'node:fs/promises'
import { asMap } from '../../shared/asMap.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { MemoryIdentityRecord } from '../../shared/records/memoryRepository.ts'
import type { DocumentChanges } from './DocumentTable.ts'
import { ListText } from './ListText.ts'
import type { MemoryFolder } from './MemoryFolder.ts'
import { writeTextFile } from './writeTextFile.ts'

export interface WriteOptions {
  /** Other programs made the changes. */
  isOutside?: boolean
  /** Nothing would be lost without these changes. */
  canWait?: boolean
}

/**
 * What the index publishes beside the documents: the ids of all documents, by which processes also
 * notice each other's changes, and their revisions for the health check.
 */
export class IndexFiles {
  #deviceKey: string
  #identities = new ListText()
  #revisions = new ListText()
  /** Tells which version of the identity file this process last saw or wrote. */
  knownVersion = ''
  /** What was in the identity file when it was read: it may be just what is to be written. */
  #found: Buffer | undefined
  /** What has yet to be taken into the lists. */
  #changes: DocumentChanges[] = []
  /** Whether the files wait for the next changes, or for a moment without any. */
  #isBehind = false

  constructor(deviceKey: string) {
    this.#deviceKey = deviceKey
  }

  /** The ids that were given before, as far as the file can be read. */
  async readIdentities(folder: MemoryFolder): Promise<MemoryIdentityRecord[]> {
    this.#found = await readFile(identityFile(folder)).catch(() => undefined)
    const records = asMap(parseJson(String(this.#found)))?.records
    return Array.isArray(records) ? records.filter(isIdentity) : []
  }

  /** Whether another process has written the ids since this was last asked. */
  async lookForForeignIdentities(folder: MemoryFolder) {
    const known = this.knownVersion
    this.knownVersion = await fileVersion(identityFile(folder))
    return this.knownVersion !== known
  }

  /**
   * Deletions by other programs are written with the next changes, or when there are none: somebody
   * may be deleting the whole workspace, whose folders must become empty.
   */
  async write(
    folder: MemoryFolder,
    changes: DocumentChanges,
    { isOutside = false, canWait = false }: WriteOptions = {},
  ) {
    if (changes.size) this.#changes.push(changes)
    const isDeletion = changes.size > 0 && ![...changes.values()].some(Boolean)
    if (canWait || (isOutside && isDeletion)) this.#isBehind = true
    else if (!isOutside || changes.size || this.#isBehind) await this.#writeAll(folder)
  }

  async #writeAll(folder: MemoryFolder) {
    // The files make their folders, but a deleted workspace must not come back.
    await access(folder.productPath())
    await this.#takeIn()
    await Promise.all([this.#writeRevisions(folder), this.#writeIdentities(folder)])
    this.#isBehind = false
  }

  async #takeIn() {
    const work = new LongWork()
    for (const [key, document] of this.#changes.flatMap((changes) => [...changes])) {
      if (work.isPauseDue) await work.pause()
      if (!document) {
        this.#identities.delete(key)
        this.#revisions.delete(key)
        continue
      }
      const { id, path, revision } = document
      const [idText, pathText] = [JSON.stringify(id), JSON.stringify(path)]
      const fields = [`"id": ${idText}`, `"path": ${pathText}`, `"revision": "${revision}"`]
      this.#identities.set(key, `\n    {\n      ${fields.join(',\n      ')}\n    }`)
      this.#revisions.set(key, `\n    ${pathText}: "${revision}"`)
    }
    this.#changes = []
  }

  async #writeRevisions(folder: MemoryFolder) {
    const head = {
      schemaVersion: 1,
      workspaceId: folder.manifest.workspaceId,
      generatedAt: new Date().toISOString(),
    }
    const opening = `${JSON.stringify(head, null, 2).slice(0, -2)},\n  "sourceHashes": {`
    const file = folder.productPath('indexes', `memory-${this.#deviceKey}.json`)
    const text = this.#revisions.between(opening, '\n  }\n}')
    // Every opening makes it anew, so it need not outlive a loss of power.
    await writeTextFile(file, text, { isDurable: false })
  }

  async #writeIdentities(folder: MemoryFolder) {
    const file = identityFile(folder)
    const opening = '{\n  "schemaVersion": 1,\n  "records": ['
    const text = this.#identities.between(opening, '\n  ]\n}')
    const isCurrent = this.#found?.equals(text)
    this.#found = undefined
    if (isCurrent) return
    await writeTextFile(file, text)
    this.knownVersion = await fileVersion(file)
  }
}

/** A schema would take 40 ms for 10,000 documents, while the user waits for the list of them. */
function isIdentity(record: unknown): record is MemoryIdentityRecord {
  const { id, path, revision } = asMap(record) ?? {}
  return [id, path, revision].every((value) => typeof value === 'string')
}

function identityFile(folder: MemoryFolder) {
  return folder.productPath('identities.json')
}

/** Differs whenever the file was replaced; empty when there is none. */
async function fileVersion(file: string) {
  const status = await stat(file, { bigint: true }).catch(() => undefined)
  return status ? `${status.ino} ${status.size} ${status.mtimeNs} ${status.ctimeNs}` : ''
}
