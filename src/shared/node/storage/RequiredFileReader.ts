import { EvidenceUnavailableError } from '../../errors/storageErrors.ts'
import { WorkerFileReader } from './WorkerFileReader.ts'

/** Reads files that must exist: a missing one is as unavailable as one on a disconnected drive. */
export class RequiredFileReader {
  #reader: WorkerFileReader

  constructor(timeLimitMs = 5000) {
    this.#reader = new WorkerFileReader({ timeLimitMs })
  }

  async read(file: string) {
    const text = await this.#reader.read(file)
    if (text === undefined) throw new EvidenceUnavailableError('storage-unavailable')
    return text
  }

  close() {
    this.#reader.close()
  }
}
