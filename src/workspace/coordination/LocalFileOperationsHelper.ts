import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { FileReplacer } from '../../shared/node/storage/fileReplacer.ts'

const execute = promisify(execFile)

/** Asks the packaged program for what the system allows only that one to do with protected files. */
export class LocalFileOperationsHelper implements FileReplacer {
  #executable: string

  constructor(executable: string) {
    this.#executable = executable
  }

  /** The digest of the file's content, or nothing when the program cannot tell. */
  async fingerprint(path: string, signal?: AbortSignal) {
    signal?.throwIfAborted()
    const output = await this.#ask(['fingerprint', path], 5000, signal)
    signal?.throwIfAborted()
    return output && /^[a-f0-9]{64}$/.test(output) ? output : undefined
  }

  async replace(source: string, target: string) {
    if ((await this.#ask(['replace', source, target], 10_000)) !== undefined) return
    const message = 'The coordinated file replacement could not be verified.'
    throw new ProductError('uncertain-outcome', message)
  }

  /** The program's answer, or nothing when it failed, took too long or said too much. */
  async #ask(command: string[], timeout: number, signal?: AbortSignal) {
    const limits = { timeout, maxBuffer: 1024, killSignal: 'SIGKILL' } as const
    return execute(this.#executable, command, { ...limits, signal }).then(
      ({ stdout }) => stdout.trim(),
      () => undefined,
    )
  }
}
