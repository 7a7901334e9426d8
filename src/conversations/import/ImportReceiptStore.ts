import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import {
  type ImportReceipt,
  importReceiptSchema,
} from '../../shared/records/conversationImports.ts'
import { fileNameFor } from '../store/fileNameFor.ts'

/** Remembers what was imported, beyond the end of the application. */
export class ImportReceiptStore {
  #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  async save(workspaceId: string, receipt: ImportReceipt) {
    const file = `${fileNameFor(receipt.batchId)}.json`
    // Only the running application can take a batch back, and the conversations tell the rest.
    const kept = { ...receipt, undoAvailable: false, items: [] }
    await writeJsonAtomically(
      join(this.#folder, fileNameFor(workspaceId), file),
      importReceiptSchema.parse(kept),
    )
  }

  /** All that can be read. */
  async list(workspaceId: string): Promise<ImportReceipt[]> {
    const folder = join(this.#folder, fileNameFor(workspaceId))
    const names = await readdir(folder).catch(() => [])
    const receipts = await Promise.all(
      names
        .filter((name) => name.endsWith('.json'))
        .map((name) =>
          readRecordFile(join(folder, name), importReceiptSchema).catch(() => undefined),
        ),
    )
    return receipts.filter((receipt) => receipt !== undefined)
  }
}
