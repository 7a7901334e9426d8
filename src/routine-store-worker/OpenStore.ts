import { SqliteError } from 'better-sqlite3'
import type { RoutineStoreOperations } from '../shared/node/routineStore/RoutineStoreOperations.ts'
import type { StoreAnswer } from '../shared/node/routineStore/routineStoreProtocol.ts'
import { createOperations } from './createOperations.ts'
import { RoutineDatabase } from './database/RoutineDatabase.ts'

/** The open database with all that can be asked of it. */
export class OpenStore {
  readonly database: RoutineDatabase
  readonly operations: Partial<RoutineStoreOperations>
  #isReindexed = false

  constructor(path: string) {
    this.database = new RoutineDatabase(path)
    this.operations = createOperations(this.database)
  }

  async run(name: string, args: unknown[]): Promise<StoreAnswer> {
    if (!Object.hasOwn(this.operations, name)) {
      throw new TypeError(`The routine store has no operation "${name}".`)
    }
    const operation = this.operations[name as keyof RoutineStoreOperations] as (
      ...args: unknown[]
    ) => unknown
    const value = await this.#withSoundIndexes(() => operation(...args))
    return { value, revision: this.database.config('revision') ?? 0 }
  }

  /** Damage in an index makes everything fail that uses it, though every record can be read. */
  async #withSoundIndexes(work: () => unknown) {
    try {
      return await work()
    } catch (failure) {
      if (!mayComeFromIndex(failure) || this.#isReindexed) throw failure
      this.#isReindexed = true
      this.database.sql.exec('REINDEX')
      const value = await work()
      // It has helped, and would again.
      this.#isReindexed = false
      return value
    }
  }
}

/** A damaged index also names rows twice, which then can't be noted where each may stand once. */
function mayComeFromIndex(failure: unknown) {
  return failure instanceof SqliteError && /^SQLITE_(?:CORRUPT|CONSTRAINT)/.test(failure.code)
}
