import { ifFound } from '../../shared/errors/ifFound.ts'
import { extensionOf, fileNameOf } from '../../shared/library/libraryFileTypes.ts'
import { isUnsafePathSegment } from '../../shared/memory/folderPaths.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { escapeLibrarySegment } from '../../shared/node/library/libraryDestinationPath.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import {
  isIgnoredName,
  normalizeMemoryPath,
  pathKey,
} from '../../workspace/repository/memoryPaths.ts'

/** A name that the memory takes may have so many bytes, since some are lengthened later. */
const mostNameBytes = 200

/**
 * Where a document of an earlier memory belongs by its place there. What was written to instruct an
 * assistant becomes a source: nobody here may follow it.
 */
export function classifyImportedMemoryPath(path: string) {
  const normal = normalizeMemoryPath(path)
  const isInstruction =
    /(?:^|\/)(?:instructions?|system)(?:\/|$)/i.test(normal) ||
    /^(?:claude|agents)\.md$/i.test(fileNameOf(normal))
  const place = normal.split('/').map(memorySegment).join('/')
  if (isInstruction) return { isInstruction, path: `Sources/Imported memory/${place}.source.md` }
  return { isInstruction, path: extensionOf(place) === '.md' ? place : `${place}.md` }
}

/** Finds places for imported documents among those that the memory has and those already given away. */
export class MemoryPlaces {
  #memory: Pick<MemoryRepository, 'readByPath' | 'snapshot'>
  #taken = new Map<string, string>()

  constructor(memory: Pick<MemoryRepository, 'readByPath' | 'snapshot'>) {
    this.#memory = memory
    this.refresh()
  }

  /** Takes in what others have created meanwhile. */
  refresh() {
    for (const { path } of this.#memory.snapshot()) this.take(path)
  }

  take(path: string) {
    this.#taken.set(pathKey(path), path)
  }

  /** A free place, or the one where an import has put the document before. */
  async memoryImportDestination(path: string, hash: string) {
    for (let tries = 0; ; tries++) {
      const place = tries ? withSuffix(path, hash, tries) : path
      // Some computers don't tell apart what differs in letter case alone.
      const taken = this.#taken.get(pathKey(place))
      const present = await ifFound(this.#memory.readByPath(taken ?? place))
      if (present && isSameImport(present, hash)) return { path: present.path, isDuplicate: true }
      if (!present && !taken) return { path: place, isDuplicate: false }
    }
  }
}

function isSameImport({ frontmatter }: MemoryDocument, hash: string) {
  return typeof frontmatter.importedSourcePath === 'string' && frontmatter.sourceHash === hash
}

function withSuffix(path: string, hash: string, tries: number) {
  const end = path.length - extensionOf(path).length
  const count = tries > 1 ? ` ${tries}` : ''
  return `${path.slice(0, end)} (imported ${hash.slice(0, 8)}${count})${path.slice(end)}`
}

/** Other programs give names that a memory refuses, because no Windows could take the file. */
function memorySegment(name: string) {
  if (isIgnoredName(name)) return `%5F${name}`
  const isFine = !isUnsafePathSegment(name) && Buffer.byteLength(name) <= mostNameBytes
  return isFine ? name : escapeLibrarySegment(name)
}
