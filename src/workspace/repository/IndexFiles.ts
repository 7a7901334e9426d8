import { access, readFile, stat } from 'node:fs/promises'
import { asMap } from '../../shared/asMap.ts'
import { LongWork } from '../../shared/node/LongWork.ts'
import { parseJson } from '../../shared/parseJson.ts'
import type { MemoryIdentityRecord } from '../../shared/records/memoryRepository.ts'
import type { DocumentChanges, DocumentTable } from './DocumentTable.ts'
import type { MemoryFolder } from './MemoryFolder.ts'
import { writeTextFile } from './writeTextFile.ts'

export interface WriteOptions {
  /** Other programs made the changes. */
  isOutside?: boolean
  /** Nothing would be lost without these changes. */
  canWait?: boolean
}

const groupCount = 256

/** Some of the documents, so that a change costs the texts of these only. */
interface Group {
  keys: Set<string>
  /** What they have in each of the files; nothing where one has changed. */
  texts: { identities: Buffer; revisions: Buffer } | undefined
}

/**
 * What the index publishes beside the documents: the ids of all documents, by which processes also
 * notice each other's changes, and their revisions for the health check.
 */
export class IndexFiles {
  #documents: DocumentTable
  #deviceKey: string
  #groups = Array.from({ length: groupCount }, (): Group => ({ keys: new Set(), texts: undefined }))
  /** Tells which version of the identity file this process last saw or wrote. */
  knownVersion = ''
  /** What was in the identity file when it was read: it may be just what is to be written. */
  #found: Buffer | undefined
  /** Whether the files wait for the next changes, or for a moment without any. */
  #isBehind = false

  constructor(documents: DocumentTable, deviceKey: string) {
    this.#documents = documents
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
   * Comes before the changes are in the table. Deletions by other programs are written with the next
   * changes, or when there are none: somebody may be deleting the whole workspace, whose folders must
   * become empty.
   */
  async write(
    folder: MemoryFolder,
    changes: DocumentChanges,
    { isOutside = false, canWait = false }: WriteOptions = {},
  ) {
    for (const [key, document] of changes) {
      const group = this.#groups[groupOf(key)]!
      if (document) group.keys.add(key)
      else group.keys.delete(key)
      group.texts = undefined
    }
    const isDeletion = changes.size > 0 && ![...changes.values()].some(Boolean)
    if (canWait || (isOutside && isDeletion)) this.#isBehind = true
    else if (!isOutside || changes.size || this.#isBehind) await this.#writeAll(folder, changes)
  }

  async #writeAll(folder: MemoryFolder, changes: DocumentChanges) {
    // The files make their folders, but a deleted workspace must not come back.
    await access(folder.productPath())
    await this.#makeTexts(changes)
    await Promise.all([this.#writeRevisions(folder), this.#writeIdentities(folder)])
    this.#isBehind = false
  }

  async #makeTexts(changes: DocumentChanges) {
    const work = new LongWork()
    for (const group of this.#groups) {
      if (group.texts) continue
      if (work.isPauseDue) await work.pause()
      const identities: string[] = []
      const revisions: string[] = []
      for (const key of group.keys) {
        const { id, path, revision } = (changes.get(key) ?? this.#documents.withKey(key))!
        const [idText, pathText] = [JSON.stringify(id), JSON.stringify(path)]
        const fields = [`"id": ${idText}`, `"path": ${pathText}`, `"revision": "${revision}"`]
        identities.push(`\n    {\n      ${fields.join(',\n      ')}\n    }`)
        revisions.push(`\n    ${pathText}: "${revision}"`)
      }
      group.texts = { identities: toBytes(identities), revisions: toBytes(revisions) }
    }
  }

  async #writeRevisions(folder: MemoryFolder) {
    const head = {
      schemaVersion: 1,
      workspaceId: folder.manifest.workspaceId,
      generatedAt: new Date().toISOString(),
    }
    const opening = `${JSON.stringify(head, null, 2).slice(0, -2)},\n  "sourceHashes": {`
    const file = folder.productPath('indexes', `memory-${this.#deviceKey}.json`)
    // Every opening makes it anew, so it need not outlive a loss of power.
    await writeTextFile(file, this.#list('revisions', opening, '\n  }\n}'), { isDurable: false })
  }

  async #writeIdentities(folder: MemoryFolder) {
    const file = identityFile(folder)
    const opening = '{\n  "schemaVersion": 1,\n  "records": ['
    const parts = this.#list('identities', opening, '\n  ]\n}')
    const isCurrent = this.#found?.equals(Buffer.concat(parts))
    this.#found = undefined
    if (isCurrent) return
    await writeTextFile(file, parts)
    this.knownVersion = await fileVersion(file)
  }

  /** The parts of a whole file. */
  #list(name: 'identities' | 'revisions', opening: string, closing: string) {
    const texts = this.#groups.map((group) => group.texts![name]).filter(({ length }) => length)
    const separated = texts.flatMap((text, index) => (index ? [comma, text] : [text]))
    return [Buffer.from(opening), ...separated, Buffer.from(closing)]
  }
}

const comma = Buffer.from(',')

function groupOf(key: string) {
  let sum = 0
  for (let index = 0; index < key.length; index++) sum += key.charCodeAt(index)
  return sum % groupCount
}

/** Sorted, so that the same texts make the same file, in whatever order they came. */
function toBytes(texts: string[]) {
  return Buffer.from(texts.sort().join(','))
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
