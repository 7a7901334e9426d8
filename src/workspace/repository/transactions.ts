import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { MemoryFolder } from './MemoryFolder.ts'
import type { MutationHistory } from './MutationHistory.ts'
import { writeTextFile } from './writeTextFile.ts'

/** One file of a change that concerns several, or that creates one. */
const transactionOperationSchema = z.object({
  path: z.string(),
  /** What the file holds before; null when it must not exist. */
  beforeContent: z.string().nullable(),
  afterContent: z.string(),
})
export type TransactionOperation = z.infer<typeof transactionOperationSchema>

const transactionSchema = z.object({
  transactionId: z.string(),
  state: z.enum(['preparing', 'committed']),
  operations: z.array(transactionOperationSchema),
})
type Transaction = z.infer<typeof transactionSchema>

/** Writes all the files or none. After a crash, the next opening of the workspace takes them back. */
export async function commitTransaction(
  folder: MemoryFolder,
  history: MutationHistory,
  operations: TransactionOperation[],
) {
  for (const operation of operations) await assertUnchanged(folder, operation)
  const transaction: Transaction = {
    transactionId: randomUUID(),
    state: 'preparing',
    operations,
  }
  const { transactionId } = transaction
  const record = folder.productPath('transactions', `${transactionId}.json`)
  const begun: TransactionOperation[] = []
  await writeTextFile(record, JSON.stringify(transaction, null, 2))
  try {
    for (const operation of operations) {
      await writeTextFile(await folder.locate(operation.path), operation.afterContent, {
        beforeReplacing: async () => {
          // Another program may have written the file since we looked.
          await assertUnchanged(folder, operation)
          begun.push(operation)
        },
      })
    }
    const paths = operations.map(({ path }) => path)
    const committedAt = new Date().toISOString()
    await history.appendLedger('transaction', { transactionId, paths, committedAt })
    await writeTextFile(record, JSON.stringify({ ...transaction, state: 'committed' }, null, 2))
  } catch (failure) {
    await rollBack(folder, begun)
    // Left in place, it would undo at the next opening what the user writes until then.
    await rm(record, { force: true })
    throw failure
  }
  // All is done: a record that stays is taken away at the next opening.
  await rm(record, { force: true }).catch(() => {})
}

/** Gives files their text from before, except those that were changed again since. */
export async function rollBack(folder: MemoryFolder, operations: TransactionOperation[]) {
  let foundNewerEdits = false
  for (const { path, beforeContent, afterContent } of operations.toReversed()) {
    const content = (await folder.read(path))?.text ?? null
    if (content === beforeContent) continue
    if (content !== afterContent) foundNewerEdits = true
    else if (beforeContent === null) await rm(await folder.locate(path))
    else await writeTextFile(await folder.locate(path), beforeContent)
  }
  if (!foundNewerEdits) return
  const message = 'Recovery preserved newer edits. Review the affected memory before trying again.'
  throw new ProductError('uncertain-outcome', message)
}

/** Takes back what an interrupted change had written. */
export async function recoverTransactions(folder: MemoryFolder) {
  const records = folder.productPath('transactions')
  await mkdir(records, { recursive: true })
  for (const entry of await readdir(records, { withFileTypes: true })) {
    if (!entry.isFile() || !entry.name.endsWith('.json')) continue
    const record = join(records, entry.name)
    const { state, operations } = transactionSchema.parse(
      JSON.parse(await readFile(record, 'utf8')),
    )
    if (state === 'preparing') await rollBack(folder, operations)
    await rm(record)
  }
}

async function assertUnchanged(
  folder: MemoryFolder,
  { path, beforeContent }: TransactionOperation,
) {
  if (((await folder.readEditable(path))?.text ?? null) === beforeContent) return
  const message = 'Memory changed before the prepared changes could be saved.'
  throw new ProductError('conflict', message, { path })
}
