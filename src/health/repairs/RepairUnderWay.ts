import { type FileHandle, open, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import * as z from 'zod'
import { makeFolder } from '../../shared/node/storage/makeFolder.ts'
import { removeFileSafely } from '../../shared/node/storage/removeFileSafely.ts'
import { parseJson } from '../../shared/parseJson.ts'
import { hexDigestSchema, recordIdSchema } from '../../shared/records/scalars.ts'

const headSchema = z.object({ receiptId: recordIdSchema, findingFingerprint: hexDigestSchema })
type Head = z.infer<typeof headSchema>

/**
 * What a repair has changed so far, on disk before it is changed: after a crash, the next opening
 * takes it back. There is one such file, for there is one repair at a time.
 */
export class RepairUnderWay {
  readonly tokens: string[] = []
  #path: string
  #file: FileHandle
  #lines = ''
  /** The save that takes the lines along, once the one under way has ended. */
  #next: Promise<void> | undefined
  #last: Promise<unknown> = Promise.resolve()

  private constructor(path: string, file: FileHandle) {
    this.#path = path
    this.#file = file
  }

  static async begin(path: string, head: Head) {
    await makeFolder(dirname(path))
    const repair = new RepairUnderWay(path, await open(path, 'w'))
    await repair.#append(head)
    return repair
  }

  /** To be called before each change. */
  async note(undoToken: string) {
    this.tokens.push(undoToken)
    await this.#append(undoToken)
  }

  async end() {
    await this.#file.close()
    await removeFileSafely(this.#path)
  }

  /** Leaves the file to the next opening, because the changes cannot be taken back now. */
  leave() {
    return this.#file.close()
  }

  /** Many changes are made side by side: all that wait for the disk are noted at once. */
  #append(line: unknown) {
    this.#lines += `${JSON.stringify(line)}\n`
    this.#next ??= this.#last.then(async () => {
      const lines = this.#lines
      this.#lines = ''
      this.#next = undefined
      await this.#file.appendFile(lines)
      await this.#file.datasync()
    })
    this.#last = this.#next.catch(() => {})
    return this.#next
  }
}

/** The repair that a crash interrupted, if any. */
export async function readInterruptedRepair(path: string) {
  const text = await readFile(path, 'utf8').catch(() => '')
  // The last line may be cut off; its change was not made then.
  const [first, ...lines] = text.split('\n').map(parseJson)
  const head = headSchema.safeParse(first)
  if (!head.success) return undefined
  return { ...head.data, tokens: lines.filter((line) => typeof line === 'string') }
}
