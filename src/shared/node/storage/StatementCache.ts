/*
 * Reuses prepared statements by their exact SQL text, within a fixed limit.
 */
import type { Database, Statement } from 'better-sqlite3'

const maximumStatements = 64

/** Keeps the latest statements prepared. */
export class StatementCache {
  #database: Database
  #statements = new Map<string, Statement>()

  constructor(database: Database) {
    this.#database = database
  }

  prepare(sql: string) {
    const known = this.#statements.get(sql)
    if (known) return known
    // A map lists its keys in order of insertion, and a hit doesn't move one: the 65th text drops
    // the one prepared first.
    const [oldest] = this.#statements.keys()
    if (oldest !== undefined && this.#statements.size >= maximumStatements) {
      this.#statements.delete(oldest)
    }
    const statement = this.#database.prepare(sql)
    this.#statements.set(sql, statement)
    return statement
  }
}
