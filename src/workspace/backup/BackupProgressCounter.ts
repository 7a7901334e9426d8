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
    this.add(size)
    this.report('copying', path)
  }

  add(size: number) {
    this.#done = { files: this.#done.files + 1, bytes: this.#done.bytes + size }
  }

  /** What was copied is all there is, whatever was expected. */
  copiedAll() {
    this.#total = this.#done
    this.report('validating')
  }

  report(phase: BackupProgress['phase'], currentPath: string | null = null) {
    this.#tell?.({
      phase,
      completedFiles: this.#done.files,
      totalFiles: this.#total.files,
      completedBytes: this.#done.bytes,
      totalBytes: this.#total.bytes,
      currentPath,
    })
  }
}
