import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'

const mostFiles = 20
const mostBytes = 64 * 1024 * 1024
/**
 * Keeps the results of the last scans as files of this computer, for whoever looks into a problem.
 * Nothing in the application reads them, so no failure here matters to a scan.
 */
export class ScanSnapshots {
  #folder: string
  #quietMs: number
  #timer: NodeJS.Timeout | undefined

  /** A pass of repairs scans after each of them, and only its last result is worth a file. */
  constructor(folder: string, quietMs = 20_000) {
    this.#folder = folder
    this.#quietMs = quietMs
  }

  /** Writes the result unless another scan follows soon. */
  saveLater(runId: string, makeText: () => string) {
    this.end()
    this.#timer = setTimeout(async () => {
      try {
        await writeFileAtomically(join(this.#folder, `${runId}.json`), makeText())
        await this.#removeOld()
      } catch (failure) {
        diagnostics.capture('maintenance.snapshot-failed', failure)
      }
    }, this.#quietMs)
  }

  end() {
    clearTimeout(this.#timer)
  }

  async #removeOld() {
    const names = (await readdir(this.#folder)).filter((name) => /^[\w-]+\.json$/.test(name))
    const files = await Promise.all(
      names.map(async (name) => {
        const file = join(this.#folder, name)
        const { size, mtimeMs } = await stat(file)
        return { file, size, mtimeMs }
      }),
    )
    let [count, bytes] = [0, 0]
    for (const { file, size } of files.sort((a, b) => b.mtimeMs - a.mtimeMs)) {
      if (count < mostFiles && bytes + size <= mostBytes) {
        count += 1
        bytes += size
      } else await rm(file, { force: true })
    }
  }
}
