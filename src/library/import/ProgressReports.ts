import type { LibraryImportProgress } from '../../shared/records/libraryImports.ts'

const pauseMs = 200

/** Passes progress on. Of records that only name the next file, it drops what nobody could read. */
export class ProgressReports {
  #report: (progress: LibraryImportProgress) => void
  #lastAt = Number.NEGATIVE_INFINITY

  constructor(report: (progress: LibraryImportProgress) => void) {
    this.#report = report
  }

  send(progress: LibraryImportProgress) {
    this.#lastAt = performance.now()
    this.#report(progress)
  }

  get isDue() {
    return performance.now() - this.#lastAt >= pauseMs
  }
}
