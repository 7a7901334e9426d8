import { join } from 'node:path'
import type { Desktop } from '../../platform/Desktop.ts'
import { LocalFileOperationsHelper } from '../../workspace/coordination/LocalFileOperationsHelper.ts'

/** On macOS, only the packaged program may do some things with protected files. */
export function packagedFileOperations({ isPackaged, folders }: Desktop['application']) {
  if (!isPackaged || process.platform !== 'darwin') return undefined
  return new LocalFileOperationsHelper(
    join(folders.resources, 'local-file-operations', 'tav-local-file-operations'),
  )
}
