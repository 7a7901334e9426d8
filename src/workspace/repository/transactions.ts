import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { recordStorageFailure } from '../../shared/diagnostics/recordStorageFailure.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { forAll } from './forAll.ts'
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
  /** After a crash, documents that were created go, too. Otherwise they stay. */
  isRepeatable: z.boolean().optional(),
})
type Transaction = z.infer<typeof transactionSchema>

/** Writes all the files or none. After a crash, the next opening of the workspace takes them back. */
export async function commitTransaction(
  folder: MemoryFolder,
  history: MutationHistory,
  operations: TransactionOperation[],
  { isRepeatable }: Pick<Transaction, 'isRepeatable'> = {},
) {
  for (const operation of operations) await assertUnchanged(folder, operation)
  const transaction: Transaction = {
    transactionId: randomUUID(),
    state: 'preparing',
    operations,
    isRepeatable,
  }
  const { transactionId } = transaction
  const record = folder.productPath('transactions', `${transactionId}.json`)
  const begun: TransactionOperation[] = []
  await writeTextFile(record, JSON.stringify(transaction, null, 2))
  try {
    await forAll(operations, async (operation) =>
      writeTextFile(await folder.locate(operation.path), operation.afterContent, {
        beforeReplacing: async () => {
          // Another program may have written the file since we looked.
          await assertUnchanged(folder, operation)
          begun.push(operation)
        },
      }),
    )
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

/** Gives files their text from before. Fails when one of them was changed again since. */
export async function rollBack(folder: MemoryFolder, operations: TransactionOperation[]) {
  const edited = await takeBack(folder, operations)
  if (!edited.length) return
  const message = 'Recovery preserved newer edits. Review the affected memory before trying again.'
  throw new ProductError('uncertain-outcome', message, { paths: edited })
}

/** Gives files their text from before, and tells which were changed again since: these stay. */
async function takeBack(folder: MemoryFolder, operations: TransactionOperation[]) {
  const edited: string[] = []
  for (const { path, beforeContent, afterContent } of operations.toReversed()) {
    const content = (await folder.read(path))?.text ?? null
    if (content === beforeContent) continue
    if (content !== afterContent) edited.push(path)
    else if (beforeContent === null) await rm(await folder.locate(path))
    else await writeTextFile(await folder.locate(path), beforeContent)
  }
  return edited
}

/**
 * Ends what a crash interrupted: replaced texts go back, and documents that were created stay where
 * nobody else may have their text. Gives what could not be taken back, so that the user can be told:
 * for each such change the documents that were edited since. Its record, which has their earlier texts,
 * goes to the history.
 */
export async function recoverTransactions(folder: MemoryFolder) {
  const records = folder.productPath('transactions')
  const unsettled: string[][] = []
  for (const name of await readdir(records).catch(() => [])) {
    if (!name.endsWith('.json')) continue
    const record = join(records, name)
    try {
      const edited = await recoverTransaction(folder, await readFile(record, 'utf8'))
      if (edited) {
        const kept = folder.productPath('history', 'interrupted')
        await mkdir(kept, { recursive: true })
        await rename(record, join(kept, name))
        unsettled.push(edited)
      } else await rm(record)
    } catch (failure) {
      // On a full or read-only disk the texts can't go back now, but the memory can be read.
      recordStorageFailure(failure)
    }
  }
  return unsettled
}

/** Gives the documents that were edited since, if any; an empty list when the record is damaged. */
async function recoverTransaction(folder: MemoryFolder, text: string) {
  try {
    const { state, operations, isRepeatable } = transactionSchema.parse(JSON.parse(text))
    if (state === 'committed') return undefined
    const replaced = operations.filter(({ beforeContent }) => beforeContent !== null)
    const edited = await takeBack(folder, isRepeatable ? operations : replaced)
    return edited.length ? edited : undefined
  } catch (failure) {
    // Neither JSON nor a path that leads out of memory comes from us.
    const isDamaged = [SyntaxError, z.ZodError, ProductError].some(
      (kind) => failure instanceof kind,
    )
    if (isDamaged) return []
    throw failure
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
