import * as z from 'zod'
import { promptHistorySchema } from '../../shared/records/conversations.ts'
import type { EncryptedFiles } from './EncryptedFiles.ts'
import { WorkspaceRecords } from './WorkspaceRecords.ts'

const maximumItems = 100
const maximumBytes = 4 * 1024 * 1024

const historySchema = promptHistorySchema.extend({ schemaVersion: z.literal(1) })

/** The prompts that the user has sent, through which the composer can step back. */
export class ComposerHistoryStore {
  #histories: WorkspaceRecords<typeof historySchema>

  constructor(folder: string, files: EncryptedFiles) {
    const none = { schemaVersion: 1 as const, items: [] }
    this.#histories = new WorkspaceRecords(folder, files, historySchema, none)
  }

  /** The newest prompts, oldest first. */
  async read(workspaceId: string, limit = maximumItems) {
    const { items } = await this.#histories.read(workspaceId)
    return items.slice(-limit)
  }

  /** Answers false for what it passes over: blank and endless texts, and the one sent just before. */
  async append(workspaceId: string, text: string) {
    if (text.trim() === '' || Buffer.byteLength(text) > maximumBytes) return false
    return this.#histories.change(workspaceId, (history) => {
      if (history.items.at(-1) === text) return [history, false]
      return [{ ...history, items: newest([...history.items, text]) }, true]
    })
  }
}

/** As many as may be kept, from the end. */
function newest(items: string[]) {
  let start = items.length
  let bytes = 0
  while (start > 0 && items.length - start < maximumItems) {
    bytes += Buffer.byteLength(items[start - 1]!)
    if (bytes > maximumBytes) break
    start--
  }
  return items.slice(start)
}
