import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { recordIdSchema } from '../../shared/records/scalars.ts'
import { pathKey } from './memoryPaths.ts'

interface Identity {
  id: string
  path: string
  revision: string
}

/** Remembers the ids of documents, so that one whose text names none keeps the one it was given. */
export class DocumentIdentities {
  #byPath = new Map<string, string>()
  /** Null when documents with different ids had the same text. */
  #byRevision = new Map<string, string | null>()

  remember({ id, path, revision }: Identity) {
    this.#byPath.set(pathKey(path), id)
    const known = this.#byRevision.get(revision)
    this.#byRevision.set(revision, known === undefined || known === id ? id : null)
  }

  atPath(path: string) {
    return this.#byPath.get(pathKey(path))
  }

  /** The first of the ids due to this document that no other one has. */
  async identify(
    { path, revision }: Omit<Identity, 'id'>,
    workspaceId: string,
    isTaken: (id: string) => Promise<boolean>,
  ) {
    const remembered = [this.atPath(path), this.#byRevision.get(revision)]
    for (const id of remembered)
      if (id && recordIdSchema.safeParse(id).success && !(await isTaken(id))) return id
    // A document that was moved away keeps the id that it got here, and a new one may take its place.
    for (let attempt = 1; ; attempt++) {
      const place = attempt === 1 ? path : `${path}:${attempt}`
      const id = `derived-${sha256Hex(`${workspaceId}:${place}`).slice(0, 32)}`
      if (!(await isTaken(id))) return id
    }
  }
}
