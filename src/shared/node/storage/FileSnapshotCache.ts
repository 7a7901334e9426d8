import { readFile, stat } from 'node:fs/promises'
import { deepFreeze } from '../../deepFreeze.ts'
import { systemErrorCode } from '../../errors/storageErrors.ts'
import { sha256Hex } from '../sha256Hex.ts'
import { hashFile } from './copyFile.ts'

/** What is known of the file's content, as long as the file still has this key. */
interface Snapshot<T> {
  key: string
  digest?: string
  loaded?: { value: T }
}

/**
 * One file's parsed content, reused for as long as the file on disk is provably the same. Callers
 * get copies of their own, which they may change.
 */
export class FileSnapshotCache<T> {
  #file: string
  #snapshot: Snapshot<T> | undefined

  constructor(file: string) {
    this.#file = file
  }

  /** Changes whenever the file is touched; nothing when it is missing. */
  async revision() {
    try {
      const status = await stat(this.#file, { bigint: true })
      const { dev, ino, size, mode, uid, gid, mtimeNs, ctimeNs, birthtimeNs } = status
      return [dev, ino, size, mode, uid, gid, mtimeNs, ctimeNs, birthtimeNs].join(':')
    } catch (failure) {
      if (isMissing(failure)) return undefined
      throw failure
    }
  }

  /** The digest of the file's bytes; nothing when it is missing or changes meanwhile. */
  async contentRevision() {
    try {
      const key = await this.revision()
      if (key !== undefined && key === this.#snapshot?.key && this.#snapshot.digest) {
        return this.#snapshot.digest
      }
      const digest = key && (await hashFile(this.#file)).sha256
      if (!key || !digest || key !== (await this.revision())) {
        this.invalidate()
        return undefined
      }
      // A file that was touched but not changed keeps its parsed value.
      const known = this.#snapshot
      const isSameContent = known?.key === key || known?.digest === digest
      this.#snapshot = { key, digest, ...(isSameContent && { loaded: known?.loaded }) }
      return digest
    } catch (failure) {
      this.invalidate()
      if (isMissing(failure)) return undefined
      throw failure
    }
  }

  read(load: () => T | Promise<T>) {
    return this.project(load, (value) => value)
  }

  async project<R>(load: () => T | Promise<T>, projection: (value: T) => R): Promise<R> {
    return this.#forgetOnFailure(async () => {
      const key = await this.revision()
      const known = this.#valueFor(key)
      if (known) return structuredClone(projection(known.value))

      this.invalidate()
      const loaded = { value: deepFreeze(await load()) }
      // A value read while the file changed may be neither the old nor the new content.
      if (key && key === (await this.revision())) this.#snapshot = { key, loaded }
      return structuredClone(projection(loaded.value))
    })
  }

  /** Decodes the file's text; a missing file counts as the fallback. */
  async projectFileContent<R>(
    decode: (text: string) => T,
    projection: (value: T) => R,
    makeFallback: () => T,
  ): Promise<R> {
    return this.#forgetOnFailure(async () => {
      let key = await this.revision()
      if (this.#snapshot?.loaded && !this.#valueFor(key)) {
        await this.contentRevision()
        key = await this.revision()
      }
      const known = this.#valueFor(key)
      if (known) return structuredClone(projection(known.value))

      this.invalidate()
      const bytes = await readFile(this.#file).catch((failure) => {
        if (isMissing(failure)) return undefined
        throw failure
      })
      if (!bytes) return structuredClone(projection(deepFreeze(makeFallback())))
      const loaded = { value: deepFreeze(decode(bytes.toString('utf8'))) }
      if (key && key === (await this.revision())) {
        this.#snapshot = { key, digest: sha256Hex(bytes), loaded }
      }
      return structuredClone(projection(loaded.value))
    })
  }

  /** Trusts only the text itself: reads it each time, but decodes it only when it changed. */
  async projectContent<R>(decode: (text: string) => T, projection: (value: T) => R): Promise<R> {
    return this.#forgetOnFailure(async () => {
      const text = await readFile(this.#file, 'utf8')
      const key = `content:${sha256Hex(text)}`
      const loaded = this.#valueFor(key) ?? { value: deepFreeze(decode(text)) }
      this.#snapshot = { key, loaded }
      return structuredClone(projection(loaded.value))
    })
  }

  /** The file's owner calls this after every write of it. */
  invalidate() {
    this.#snapshot = undefined
  }

  #valueFor(key: string | undefined) {
    return key !== undefined && key === this.#snapshot?.key ? this.#snapshot.loaded : undefined
  }

  async #forgetOnFailure<R>(work: () => Promise<R>) {
    try {
      return await work()
    } catch (failure) {
      this.invalidate()
      throw failure
    }
  }
}

function isMissing(failure: unknown) {
  return systemErrorCode(failure) === 'ENOENT'
}
