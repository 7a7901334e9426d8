import { closeSync, openSync } from 'node:fs'
import { dirname } from 'node:path'
import type Database from 'better-sqlite3'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import { makeFolderSync } from '../../../shared/node/storage/makeFolder.ts'
import { openDatabase } from '../../../shared/node/storage/openDatabase.ts'
import { StatementCache } from '../../../shared/node/storage/StatementCache.ts'
import type { EmailTriageRecord, MailAddress } from '../../../shared/records/emailTriage.ts'
import { threadLookupKeys } from '../../threads/lookupKeys.ts'
import { listedRecord } from './listedRecord.ts'
import { reviewItemId } from './recoveryItems.ts'
import { headOf, isReviewed, type ThreadHead } from './ThreadHead.ts'

// The text of a thread comes last: what stands before it is read without it.
const tables = `
  CREATE TABLE IF NOT EXISTS threads (
    thread_id TEXT PRIMARY KEY,
    account TEXT NOT NULL,
    disposition TEXT,
    -- Judged as it is now.
    is_reviewed INTEGER NOT NULL,
    is_dismissed INTEGER NOT NULL,
    review_id TEXT NOT NULL,
    read_digest TEXT NOT NULL,
    head TEXT NOT NULL,
    listed TEXT NOT NULL,
    record TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS threads_listed ON threads (account, is_dismissed, disposition);
  CREATE INDEX IF NOT EXISTS threads_waiting ON threads (account, is_reviewed);
  CREATE INDEX IF NOT EXISTS threads_review ON threads (review_id);

  -- Whatever finds a thread: its own ids and those of its messages.
  CREATE TABLE IF NOT EXISTS thread_keys (
    account TEXT NOT NULL,
    key TEXT NOT NULL,
    thread_id TEXT NOT NULL,
    PRIMARY KEY (account, key, thread_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS thread_keys_thread ON thread_keys (thread_id);

  CREATE TABLE IF NOT EXISTS message_times (
    account TEXT NOT NULL,
    sent_at INTEGER NOT NULL,
    thread_id TEXT NOT NULL,
    PRIMARY KEY (account, sent_at, thread_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS message_times_thread ON message_times (thread_id);

  -- Threads that were merged away.
  CREATE TABLE IF NOT EXISTS aliases (
    thread_id TEXT PRIMARY KEY,
    survivor TEXT NOT NULL,
    review_id TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS aliases_review ON aliases (review_id);

  CREATE TABLE IF NOT EXISTS revision (
    singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
    number INTEGER NOT NULL
  ) STRICT;
`

export interface TimeWindow {
  /** In milliseconds; a missing end is open. */
  from?: number
  through?: number
}

/** The triaged threads in their database. A draft isn't in it: no mailbox would bring it back. */
export class ThreadTable {
  /** Nothing says yet that what is noted of the mailboxes belongs to these threads. */
  isNew: boolean
  #database: Database.Database
  #statements: StatementCache

  constructor(file: string) {
    makeFolderSync(dirname(file))
    // Mail is nobody else's business, also where a workspace is shared.
    closeSync(openSync(file, 'a', 0o600))
    this.#database = openDatabase(file, tables)
    this.#statements = new StatementCache(this.#database)
    try {
      // What the mailbox was read up to is noted elsewhere: the threads must be on the disk by then.
      this.#database.pragma('synchronous = FULL')
      const isNoted = this.#database.pragma('user_version', { simple: true }) !== 0
      this.isNew = !isNoted && this.revision() === null
    } catch (failure) {
      this.#database.close()
      throw failure
    }
  }

  close() {
    this.#database.close()
  }

  /** From now on, the notes about the mailboxes hold, also while no mail was found in them. */
  noteMailboxes() {
    if (!this.isNew) return
    this.#database.pragma('user_version = 1')
    this.isNew = false
  }

  /** Rises with each change of a thread. */
  revision() {
    return this.#values<number>('SELECT number FROM revision')[0] ?? null
  }

  records(threadIds: readonly string[]) {
    return this.#values<string>(`SELECT record FROM threads WHERE ${isAmong('thread_id')}`, {
      ids: threadIds,
    })
  }

  heads(threadIds: readonly string[]) {
    return this.#heads(isAmong('thread_id'), { ids: threadIds })
  }

  /** Those that may need another judgment, see `ThreadHead`. */
  reviewableHeads(account: string, draftIds: readonly string[]) {
    return this.#heads(
      `rowid IN (
        SELECT rowid FROM threads WHERE account = @account AND is_reviewed = 0
        UNION SELECT rowid FROM threads WHERE account = @account
          AND is_dismissed = 0 AND disposition IN ('needs-attention', 'worth-knowing')
        UNION SELECT rowid FROM threads WHERE ${isAmong('thread_id')} AND account = @account)`,
      { account, ids: draftIds },
    )
  }

  /** The thread that each review is about, also under the id that it had before it was merged away. */
  threadsOfReviews(reviewIds: readonly string[]) {
    const rows = this.#all<{ reviewId: string; threadId: string }>(
      `SELECT review_id AS reviewId, thread_id AS threadId FROM threads WHERE ${isAmong('review_id')}
       UNION ALL
       SELECT review_id, thread_id FROM aliases WHERE ${isAmong('review_id')}`,
      { ids: reviewIds },
    )
    return new Map(rows.map(({ reviewId, threadId }) => [reviewId, threadId]))
  }

  /** As lists show them; the texts of the mails are left out. */
  listed(accounts: readonly string[], draftIds: readonly string[]) {
    return this.#values<string>(
      // By the index alone: the rows of a whole mailbox would have to be read from the disk.
      `SELECT listed FROM threads WHERE rowid IN (
        SELECT rowid FROM threads WHERE ${isAmong('account', 'accounts')} AND is_dismissed = 1
        UNION SELECT rowid FROM threads WHERE ${isAmong('account', 'accounts')}
          AND is_dismissed = 0 AND disposition IN ('needs-attention', 'worth-knowing')
        UNION SELECT rowid FROM threads WHERE ${isAmong('thread_id')}
          AND ${isAmong('account', 'accounts')})`,
      { accounts, ids: draftIds },
    )
  }

  hasListed(account: string) {
    const found = this.#values<string>(
      `SELECT thread_id FROM threads WHERE account = @account
        AND disposition IN ('needs-attention', 'worth-knowing') LIMIT 1`,
      { account },
    )
    return found.length > 0
  }

  /** The writers of newest mails who have one of these addresses; the latest come last. */
  senders(accounts: readonly string[], addresses: readonly string[]) {
    const from = "listed ->> '$.thread.messages[0].from"
    return this.#all<MailAddress>(
      `SELECT lower(${from}.address') AS address, ${from}.name' AS name FROM threads
        WHERE ${isAmong('account', 'accounts')} AND ${isAmong(`lower(${from}.address')`, 'addresses')}
        ORDER BY listed ->> '$.thread.latestAt'`,
      { accounts, addresses },
    )
  }

  /** How many have no judgment of what they are now. */
  countWaiting(accounts: readonly string[]) {
    return this.#values<number>(
      `SELECT count(*) FROM threads WHERE ${isAmong('account', 'accounts')} AND is_reviewed = 0`,
      { accounts },
    )[0]!
  }

  /** How many have no judgment at all. */
  countPending(accounts: readonly string[]) {
    return this.#values<number>(
      `SELECT count(*) FROM threads WHERE ${isAmong('account', 'accounts')} AND is_reviewed = 0
        AND disposition IS NULL`,
      { accounts },
    )[0]!
  }

  withKeys(account: string, keys: readonly string[]) {
    return this.#values<string>(
      `SELECT DISTINCT thread_id FROM thread_keys WHERE account = @account AND ${isAmong('key')}`,
      { account, ids: keys },
    )
  }

  /** The threads with a message in this time, in the order of their ids. */
  withMessagesIn(accounts: readonly string[], { from, through }: TimeWindow) {
    return this.#values<string>(
      `SELECT DISTINCT thread_id FROM message_times WHERE ${isAmong('account', 'accounts')}
        AND sent_at >= @from AND sent_at < @through ORDER BY thread_id`,
      {
        accounts,
        from: from ?? Number.MIN_SAFE_INTEGER,
        through: through ?? Number.MAX_SAFE_INTEGER,
      },
    )
  }

  /** Another one after each message that came or was read in this mailbox. */
  readDigest(account: string) {
    const digests = this.#values<string>(
      'SELECT read_digest FROM threads WHERE account = @account ORDER BY thread_id',
      { account },
    )
    return sha256Hex(JSON.stringify(digests))
  }

  aliases() {
    const rows = this.#all<{ threadId: string; survivor: string }>(
      'SELECT thread_id AS threadId, survivor FROM aliases',
    )
    return Object.fromEntries(rows.map(({ threadId, survivor }) => [threadId, survivor]))
  }

  /** All or nothing. */
  begin() {
    this.#run('BEGIN IMMEDIATE')
  }

  commit() {
    this.#run(
      `INSERT INTO revision VALUES (1, @now) ON CONFLICT DO UPDATE SET number = number + 1`,
      // A database that takes the place of a lost one never repeats its numbers.
      { now: Date.now() },
    )
    this.#run('COMMIT')
  }

  rollback() {
    if (this.#database.inTransaction) this.#run('ROLLBACK')
  }

  save(record: EmailTriageRecord, isRenewed: boolean) {
    const { thread, classification, dismissedThrough, readMessageIds } = record
    const { threadId, accountIdentity: account, sourceRevision } = thread
    const read = [threadId, sourceRevision, readMessageIds.toSorted()]
    const head = headOf(record)
    this.#run(
      `INSERT OR REPLACE INTO threads VALUES
        (@threadId, @account, @disposition, @isReviewed, @isDismissed, @reviewId, @readDigest, @head, @listed, @record)`,
      {
        threadId,
        account,
        disposition: classification?.disposition ?? null,
        isReviewed: Number(isReviewed(head)),
        isDismissed: Number(dismissedThrough !== null),
        reviewId: reviewItemId(account, threadId),
        readDigest: sha256Hex(JSON.stringify(read)),
        head: JSON.stringify(head),
        listed: JSON.stringify(listedRecord(record)),
        record: JSON.stringify(record),
      },
    )
    this.#run('DELETE FROM aliases WHERE thread_id = @threadId', { threadId })
    if (!isRenewed) return
    this.#forgetMessages(threadId)
    const times = thread.messages.map(({ sentAt }) => Date.parse(sentAt)).filter(Number.isFinite)
    this.#run(
      `INSERT OR IGNORE INTO thread_keys SELECT @account, value, @threadId FROM json_each(@ids)`,
      { account, threadId, ids: [...threadLookupKeys(thread)] },
    )
    this.#run(
      `INSERT OR IGNORE INTO message_times SELECT @account, value, @threadId FROM json_each(@ids)`,
      { account, threadId, ids: times },
    )
  }

  remove(threadId: string) {
    this.#run('DELETE FROM threads WHERE thread_id = @threadId', { threadId })
    this.#forgetMessages(threadId)
  }

  saveAlias(account: string, threadId: string, survivor: string) {
    const reviewId = reviewItemId(account, threadId)
    this.#run('INSERT OR REPLACE INTO aliases VALUES (@threadId, @survivor, @reviewId)', {
      threadId,
      survivor,
      reviewId,
    })
  }

  #forgetMessages(threadId: string) {
    this.#run('DELETE FROM thread_keys WHERE thread_id = @threadId', { threadId })
    this.#run('DELETE FROM message_times WHERE thread_id = @threadId', { threadId })
  }

  #heads(condition: string, values: Values): ThreadHead[] {
    return this.#values<string>(`SELECT head FROM threads WHERE ${condition}`, values).map((head) =>
      JSON.parse(head),
    )
  }

  #values<Value>(sql: string, values: Values = {}) {
    return this.#statements.prepare(sql).pluck().all(bindable(values)) as Value[]
  }

  #all<Row>(sql: string, values: Values = {}) {
    return this.#statements.prepare(sql).all(bindable(values)) as Row[]
  }

  #run(sql: string, values: Values = {}) {
    this.#statements.prepare(sql).run(bindable(values))
  }
}

type Values = Record<string, string | number | null | readonly (string | number)[]>

function isAmong(column: string, list = 'ids') {
  return `${column} IN (SELECT value FROM json_each(@${list}))`
}

/** Lists go into a statement as JSON. */
function bindable(values: Values) {
  return Object.fromEntries(
    Object.entries(values).map(([name, value]) => [
      name,
      Array.isArray(value) ? JSON.stringify(value) : value,
    ]),
  )
}
