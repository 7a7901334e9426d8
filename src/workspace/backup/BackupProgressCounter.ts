import type { BackupEntry, BackupProgress } from '../../shared/records/backups.ts'

export interface BackupOptions {
  signal?: AbortSignal
  onProgress?: (progress: Omit<BackupProgress, 'operationId'>) => void
}

/** Counts what is done and tells the caller. */
export class BackupProgressCounter {
  #tell: BackupOptions['onProgress']
  #done = { files: 0, bytes: 0 }
  #total = { files: 0, bytes: 0 }

  constructor(tell: BackupOptions['onProgress']) {
    this.#tell = tell
  }

  expect(files: number, bytes: number) {
    this.#total = { files, bytes }
    this.report('preflight')
  }

  copied({ path, size }: BackupEntry) {
    this.#done = { files: this.#done.files + 1, bytes: this.#done.bytes + size }
    this.report('copying', path)
  }

  /** This is all there is, whatever was expected. */
  copiedAll(files: number, bytes: number) {
    this.#done = { files, bytes }
    this.#total = this.#done
    this.report('validating')
  }

  report(phase: BackupProgress['phase'], currentPath: string | null = null) {
    this.#tell?.({
      phase,
      completedFiles: this.#done.files,
      // A workspace in use may grow while it is copied.
      totalFiles: Math.max(this.#total.files, this.#done.files),
      completedBytes: this.#done.bytes,
      totalBytes: Math.max(this.#total.bytes, this.#done.bytes),
      currentPath,
    })
  }
}
