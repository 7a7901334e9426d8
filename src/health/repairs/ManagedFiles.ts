import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import {
  memoryRoot,
  productFolder,
  protocolFile,
  runtimeInstructionsFile,
} from '../../shared/memory/workspaceLayout.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import { readTextFile } from '../../workspace/readTextFile.ts'
import { writeTextFile } from '../../workspace/repository/writeTextFile.ts'

const textSchema = z.string().nullable()
/** Texts by their path in the workspace; null where there was no file. */
const changeSchema = z.object({
  files: z.array(z.object({ path: z.string(), before: textSchema, after: textSchema })),
})

const tokenStart = 'managed-'

/**
 * The instructions that the system writes for the AI runtime. They lie beside the memory or are
 * rewritten whole, and the user may have written there, too: what is replaced is kept here.
 */
export class ManagedFiles {
  #workspace: string

  constructor(workspace: string) {
    this.#workspace = workspace
  }

  /** Whether the token undoes a change that was made here. */
  static owns(undoToken: string) {
    return undoToken.startsWith(tokenStart)
  }

  /** Lets the work rewrite the files. The token that undoes it is noted before. */
  async change(
    instructionsFolder: string,
    note: (undoToken: string) => Promise<void>,
    work: () => Promise<unknown>,
  ) {
    const paths = [runtimeInstructionsFile, join(memoryRoot, instructionsFolder, protocolFile)]
    const read = () => Promise.all(paths.map((path) => this.#read(path)))
    const undoToken = `${tokenStart}${randomUUID()}`
    const before = await read()
    const save = (after: (string | null)[]) => {
      const files = paths.map((path, index) => {
        return { path, before: before[index]!, after: after[index]! }
      })
      return writeJsonAtomically(this.#recordPath(undoToken), { files })
    }
    await save(before)
    await note(undoToken)
    try {
      await work()
    } finally {
      await save(await read())
    }
  }

  /** Gives the paths of files that were edited since, and stay. */
  async undo(undoToken: string) {
    const record = await readRecordFile(this.#recordPath(undoToken), changeSchema)
    const kept: string[] = []
    for (const { path, before, after } of record?.files ?? []) {
      const current = await this.#read(path)
      if (current === before) continue
      if (current !== after) kept.push(path)
      else if (before === null) await rm(join(this.#workspace, path))
      else await writeTextFile(join(this.#workspace, path), before)
    }
    return kept
  }

  async #read(path: string) {
    return (await ifPresent(readTextFile(join(this.#workspace, path)))) ?? null
  }

  #recordPath(undoToken: string) {
    return join(this.#workspace, productFolder, 'history', 'instructions', `${undoToken}.json`)
  }
}
