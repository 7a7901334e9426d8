import { rename } from 'node:fs/promises'
import { recordStorageFailure } from '../../diagnostics/recordStorageFailure.ts'

/** Makes room for a new file where a damaged one lies, which is kept beside it. */
export async function keepDamagedFile(path: string) {
  await rename(path, `${path}.corrupt-${Date.now()}`)
  recordStorageFailure(new Error('A damaged file was set aside.'))
}
