/*
 * Turns whatever was thrown into a failure code and, where it is known, the scope concerned. The
 * kinds are tried in turn and the first that gives a code wins. An SQLite code outside the table,
 * such as `SQLITE_CONSTRAINT`, passes through to the last line, where `WorkspaceSaveError`
 * supplies the reason.
 */
import { SqliteError } from 'better-sqlite3'
import * as z from 'zod'
import { ProductError } from '../shared/errors/ProductError.ts'
import { WorkspaceSaveError } from '../shared/errors/storageErrors.ts'
import {
  type StoreFailureCode,
  type StoreFailureScope,
  storeFailureCodeSchema,
} from '../shared/node/routineStore/routineStoreProtocol.ts'

/** Extended codes begin with the primary one, as in `SQLITE_BUSY_SNAPSHOT`. */
const sqliteFailures: [code: string, answer: StoreFailureCode][] = [
  ['SQLITE_BUSY', 'storage-busy'],
  ['SQLITE_LOCKED', 'storage-busy'],
  ['SQLITE_FULL', 'storage-full'],
  ['SQLITE_CORRUPT', 'uncertain-outcome'],
  ['SQLITE_NOTADB', 'uncertain-outcome'],
]

/** What the main process is told of a failure; its message stays here, in the log. */
export function storeFailure(failure: unknown): {
  failure: StoreFailureCode
  scope?: StoreFailureScope
} {
  if (failure instanceof z.ZodError) return { failure: 'validation-failed' }
  if (failure instanceof SqliteError) {
    const [, code] = sqliteFailures.find(([name]) => failure.code.startsWith(name)) ?? []
    // Damage concerns the store as a whole, whereas a busy or full one is reported without a
    // scope.
    if (code === 'uncertain-outcome') return { failure: code, scope: 'store' }
    if (code) return { failure: code }
  }
  if (failure instanceof ProductError) {
    const code = storeFailureCodeSchema.safeParse(failure.code).data
    const isConfiguration = failure.detail.routineStorageScope === 'configuration'
    // A product error whose code the protocol doesn't know falls through as well.
    if (code) return { failure: code, ...(isConfiguration && { scope: 'configuration' }) }
  }
  return { failure: new WorkspaceSaveError(failure).reason }
}
