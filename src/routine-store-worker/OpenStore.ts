import { copyFileSync, existsSync, renameSync, statSync } from 'node:fs'
import { SqliteError } from 'better-sqlite3'
import type { RoutineStoreOperations } from '../shared/node/routineStore/RoutineStoreOperations.ts'
import type { StoreAnswer } from '../shared/node/routineStore/routineStoreProtocol.ts'
import { createOperations } from './createOperations.ts'
import { isUnreadable } from './database/integrityError.ts'
import { RoutineDatabase } from './database/RoutineDatabase.ts'
import { assertFileDefinitions } from './upkeep/assertDefinitions.ts'
import { isUnreadableFile, rebuildDatabase, removeDatabase } from './upkeep/rebuildDatabase.ts'

/** The open database with all that can be asked of it. */
export class OpenStore {
  database: RoutineDatabase
  operations: RoutineStoreOperations
  #path: string
  #isBeyondMending = false

  constructor(path: string) {
    this.#path = path
    createFile(path)
    try {
      assertFileDefinitions(path)
      this.database = new RoutineDatabase(path)
    } catch (failure) {
      if (!isDamage(failure)) throw failure
      this.database = rebuilt(path)
    }
    this.operations = createOperations(this.database)
  }

  async run(name: string, args: unknown[]): Promise<StoreAnswer> {
    if (!Object.hasOwn(this.operations, name)) {
      throw new TypeError(`The routine store has no operation "${name}".`)
    }
    const value = await this.#withSoundFile(() => {
      const operation = this.operations[name as keyof RoutineStoreOperations] as (
        ...args: unknown[]
      ) => unknown
      return operation(...args)
    })
    return { value, revision: this.database.config('revision') ?? 0 }
  }

  /** Damage in a page makes everything fail that uses it, though nearly every record can be read. */
  async #withSoundFile(work: () => unknown) {
    try {
      return await work()
    } catch (failure) {
      if (!isDamage(failure) || this.#isBeyondMending) throw failure
    }
    try {
      return await this.#mend(work)
    } catch (failure) {
      // A request refused for its own reasons doesn't say that mending is of no use.
      this.#isBeyondMending = isDamage(failure)
      throw failure
    }
  }

  async #mend(work: () => unknown) {
    try {
      this.database.sql.exec('REINDEX')
      return await work()
    } catch (failure) {
      // A torn page may also give rows of nothing, which pass for records with two damaged sides.
      if (!isDamage(failure) && !isUnreadable(failure)) throw failure
    }
    this.database.close()
    this.database = rebuilt(this.#path)
    this.operations = createOperations(this.database)
    return work()
  }
}

/** A damaged index also names rows twice, which then can't be noted where each may stand once. */
function isDamage(failure: unknown) {
  return (
    failure instanceof SqliteError && /^SQLITE_(?:CORRUPT|NOTADB|CONSTRAINT)/.test(failure.code)
  )
}

/**
 * A new file gets its name when it is complete, so that an empty one is never taken for new: the user's
 * settings were in it.
 */
function createFile(path: string) {
  if (existsSync(path)) {
    if (statSync(path).size > 0) return
    throw new SqliteError('The file is empty.', 'SQLITE_NOTADB')
  }
  const unfinished = `${path}-new`
  removeDatabase(unfinished)
  new RoutineDatabase(unfinished).close()
  // What was left beside a lost file would be taken for changes of the new one.
  removeDatabase(path)
  renameSync(unfinished, path)
}

/**
 * The damaged file stays beside the new one: somebody may still find in it what the new one lacks. One
 * that gives nothing stays where it is, for an empty one in its place would hide that all is lost.
 */
function rebuilt(path: string) {
  const kept = `${path}-damaged`
  removeDatabase(kept)
  // Its last changes may still stand beside it.
  const ends = ['', '-wal'].filter((end) => existsSync(path + end))
  for (const end of ends) copyFileSync(path + end, kept + end)
  try {
    rebuildDatabase(path)
  } catch (failure) {
    if (isUnreadableFile(failure)) for (const end of ends) renameSync(kept + end, path + end)
    throw failure
  }
  return new RoutineDatabase(path)
}
