import { ProductError } from '../../shared/errors/ProductError.ts'
import { pageRule } from '../../shared/health/pageRule.ts'
import { type RepairReceipt, repairReceiptSchema } from '../../shared/records/memoryHealth.ts'
import type { HealthDatabase } from './openHealthDatabase.ts'

interface Row {
  json: string
}

/** Keeps the receipts of all repairs, without which none could be undone. */
export class RepairStore {
  #database: HealthDatabase

  constructor(database: HealthDatabase) {
    this.#database = database
  }

  record(receipt: RepairReceipt) {
    const { receiptId, findingFingerprint, attemptKey = null, occurredAt } = receipt
    this.#database
      .prepare('INSERT OR REPLACE INTO repairs VALUES (?, ?, ?, ?, ?)')
      .run(receiptId, findingFingerprint, attemptKey, occurredAt, JSON.stringify(receipt))
  }

  find(receiptId: string) {
    const row = this.#database
      .prepare<[string], Row>('SELECT json FROM repairs WHERE receipt_id = ?')
      .get(receiptId)
    return row && parse(row)
  }

  read(receiptId: string) {
    const receipt = this.find(receiptId)
    if (receipt) return receipt
    throw new ProductError('not-found', 'Repair receipt not found')
  }

  /**
   * How each repair stands now: an undo leaves a receipt with the same tokens. Of Now.md only the newest
   * is told, for it is repaired a hundred times while others once, and of what was never made, the last
   * try. Those that can be undone come first. Otherwise what the user has undone would hide the ones
   * below for good.
   */
  recent(limit: number) {
    return this.#database
      .prepare<[number], Row>(
        `SELECT json, max(occurred_at) AS newest FROM repairs
         GROUP BY CASE
           WHEN json ->> '$.ruleId' = '${pageRule}' OR json ->> '$.undoTokens' = '[]'
           THEN finding_fingerprint ELSE json ->> '$.undoTokens' END
         ORDER BY json ->> '$.status' = 'succeeded' DESC, newest DESC, receipt_id DESC LIMIT ?`,
      )
      .all(limit)
      .map(parse)
  }

  /**
   * Repairs that somebody else has taken back help no longer, and may be made again; not those that
   * had failed before.
   */
  takenBack(undoTokens: string[]) {
    const rows = this.#database
      .prepare<[string], Row>(
        `SELECT json FROM repairs WHERE json ->> '$.status' <> 'rolled-back'
           AND EXISTS (SELECT 1 FROM json_each(repairs.json, '$.undoTokens')
           WHERE value IN (SELECT value FROM json_each(?)))`,
      )
      .all(JSON.stringify(undoTokens))
    for (const { attemptKey: _, ...receipt } of rows.map(parse)) {
      this.record({
        ...receipt,
        status: 'rolled-back',
        message: 'The routine that made this repair has stopped, and was undone.',
      })
    }
  }

  leaveToUser(fingerprint: string, isLeft: boolean) {
    const change = isLeft
      ? 'INSERT OR IGNORE INTO left_to_user VALUES (?)'
      : 'DELETE FROM left_to_user WHERE fingerprint = ?'
    this.#database.prepare(change).run(fingerprint)
  }

  isLeftToUser(fingerprint: string) {
    const found = this.#database.prepare('SELECT 1 FROM left_to_user WHERE fingerprint = ?')
    return found.get(fingerprint) !== undefined
  }
}

function parse({ json }: Row) {
  return repairReceiptSchema.parse(JSON.parse(json))
}
