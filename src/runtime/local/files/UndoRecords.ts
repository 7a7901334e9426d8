import { mkdir, realpath, rm, rmdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { productFolder } from '../../../shared/memory/workspaceLayout.ts'
import { readRecordFile } from '../../../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../../../shared/node/storage/writeFileAtomically.ts'
import { type LocalUndoRecord, localUndoRecordSchema } from '../../../shared/records/localTools.ts'

/** What is needed to take back each change of a file, and the trash. */
export class UndoRecords {
  #folder: string

  /** Takes the workspace's real path. */
  constructor(workspace: string) {
    this.#folder = join(workspace, productFolder, 'local-tools')
  }

  async read(undoToken: string) {
    const record = await readRecordFile(this.#pathOf(undoToken), localUndoRecordSchema).catch(
      () => undefined,
    )
    if (record?.undoToken === undoToken) return record
    throw new ProductError('not-found', 'The local undo record is unavailable')
  }

  save(record: LocalUndoRecord) {
    return writeJsonAtomically(this.#pathOf(record.undoToken), record)
  }

  async remove(undoToken: string) {
    await rm(this.#pathOf(undoToken), { force: true })
    // Only when nothing is left in it.
    await rmdir(join(this.#folder, 'trash', undoToken)).catch(() => {})
  }

  /**
   * Where a deleted item lies. Never taken from a record, for whoever could write one would have any
   * file moved or removed.
   */
  async trashPath(undoToken: string, target: string) {
    const folder = join(this.#folder, 'trash', undoToken)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    if ((await realpath(folder)) === folder) return join(folder, basename(target))
    throw new ProductError('not-found', 'The recoverable item is no longer available')
  }

  #pathOf(undoToken: string) {
    return join(this.#folder, 'undo', `${undoToken}.json`)
  }
}
