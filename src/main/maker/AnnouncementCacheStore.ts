import { join } from 'node:path'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { RecordFile } from '../../shared/node/storage/RecordFile.ts'
import {
  type AnnouncementCache,
  announcementCacheSchema,
} from '../../shared/records/announcements.ts'

/** Keeps the announcements of each account in a file of its own. */
export class AnnouncementCacheStore {
  #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  load(accountId: string) {
    return this.#file(accountId).read()
  }

  save(accountId: string, cache: AnnouncementCache) {
    return this.#file(accountId).write(cache)
  }

  #file(accountId: string) {
    // An account id may hold anything, also what no file name can.
    const path = join(this.#folder, `${sha256Hex(accountId)}.json`)
    return new RecordFile(path, announcementCacheSchema)
  }
}
