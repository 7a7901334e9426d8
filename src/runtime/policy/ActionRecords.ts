import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { asMap } from '../../shared/asMap.ts'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { inParallel } from '../../shared/inParallel.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { readTexts } from '../../shared/node/readTexts.ts'
import { makeFolder } from '../../shared/node/storage/makeFolder.ts'
import { isDamage } from '../../shared/node/storage/RecordFile.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { removeFileSafely } from '../../shared/node/storage/removeFileSafely.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import { parseJson } from '../../shared/parseJson.ts'
import {
  type ActionIntent,
  type ActionReceipt,
  actionIntentSchema,
  actionReceiptSchema,
} from '../../shared/records/actionPolicy.ts'
import { offsetDateTimeSchema } from '../../shared/records/scalars.ts'
import { isDraft } from './buildActionIntent.ts'

const recordSchema = z.object({
  schemaVersion: z.literal(1),
  intent: actionIntentSchema,
  receipt: actionReceiptSchema,
})
export type ActionRecord = z.infer<typeof recordSchema>

const reservationSchema = z.object({
  schemaVersion: z.literal(1),
  intent: actionIntentSchema,
  reservedAt: offsetDateTimeSchema,
  /** Only of a change that was made and must not be made again. */
  receipt: actionReceiptSchema.optional(),
})

/**
 * What was done on the user's behalf: a record of each change that was made, tried or refused, and a
 * reservation of each that must not be made a second time. Neither holds what was written.
 */
export class ActionRecords {
  #records: string
  #reservations: string
  /** Records never change, so that each is read once. */
  #today = { date: '', records: new Map<string, ActionRecord | undefined>() }
  /** By file, the run whose change it is about. */
  #runs = new Map<string, unknown>()

  constructor(workspace: string) {
    const folder = join(workspace, productFolder, 'actions')
    this.#records = join(folder, 'records')
    this.#reservations = join(folder, 'reservations')
  }

  async add(intent: ActionIntent, receipt: ActionReceipt) {
    const name = `${receipt.occurredAt.replaceAll(':', '-')}-${receipt.receiptId}.json`
    const record = { schemaVersion: 1, intent: withoutTexts(intent), receipt }
    await writeJsonAtomically(join(this.#records, name), record)
  }

  /** Of the current day in UTC. */
  async today() {
    const date = new Date().toISOString().slice(0, 10)
    if (this.#today.date !== date) this.#today = { date, records: new Map() }
    const { records } = this.#today
    const names = (await listRecords(this.#records)).filter((name) => name.startsWith(date))
    await inParallel(
      names.filter((name) => !records.has(name)),
      async (name) => records.set(name, await read(join(this.#records, name), recordSchema)),
    )
    return [...records.values()].filter((record) => record !== undefined)
  }

  /** False when the same change is under way, was made, or ended nobody knows how. */
  async reserve(intent: ActionIntent) {
    await makeFolder(this.#reservations)
    const reservedAt = new Date().toISOString()
    const reservation = { schemaVersion: 1, intent: withoutTexts(intent), reservedAt }
    this.#runs.delete(this.#fileOf(intent))
    try {
      const text = `${JSON.stringify(reservation)}\n`
      // Of two calls at the same moment, only one can make the file.
      await writeFile(this.#fileOf(intent), text, { flag: 'wx', mode: 0o600, flush: true })
      return true
    } catch (failure) {
      if (systemErrorCode(failure) === 'EEXIST') return false
      throw failure
    }
  }

  /** The receipt of the same change, if it was made and is remembered. */
  async successOf(intent: ActionIntent) {
    return (await read(this.#fileOf(intent), reservationSchema))?.receipt
  }

  async remember(intent: ActionIntent, receipt: ActionReceipt) {
    const reservedAt = receipt.occurredAt
    const reservation = { schemaVersion: 1, intent: withoutTexts(intent), reservedAt, receipt }
    this.#runs.delete(this.#fileOf(intent))
    await writeJsonAtomically(this.#fileOf(intent), reservation)
  }

  async release(intent: ActionIntent) {
    await removeFileSafely(this.#fileOf(intent))
  }

  /** How the last change of a run ended, and whether the run was ever allowed to make one. */
  async ofRun(runId: string) {
    const records = await inParallel(await this.#filesOfRun(this.#records, runId), (file) =>
      read(file, recordSchema),
    )
    const receipts = records.flatMap((record) => record?.receipt ?? [])
    const reservations = await this.#filesOfRun(this.#reservations, runId)
    return {
      receipt: receipts.at(-1) ?? null,
      wasAllowed: reservations.length > 0 || receipts.some(({ status }) => status !== 'blocked'),
    }
  }

  /** In the order of their names. Only what was never looked at is read: there may be thousands. */
  async #filesOfRun(folder: string, runId: string) {
    const files = (await listRecords(folder)).sort().map((name) => join(folder, name))
    const unknown = files.filter((file) => !this.#runs.has(file))
    let index = 0
    for await (const texts of readTexts(unknown)) {
      for (const text of texts) {
        const file = unknown[index++]!
        const intent = asMap(asMap(parseJson(text ?? ''))?.intent)
        if (text) this.#runs.set(file, intent?.runId)
      }
    }
    return files.filter((file) => this.#runs.get(file) === runId)
  }

  #fileOf({ idempotencyFingerprint }: ActionIntent) {
    return join(this.#reservations, `${idempotencyFingerprint}.json`)
  }
}

/** The folder may be shared, and what was written is the user's own business. */
function withoutTexts(intent: ActionIntent): ActionIntent {
  const targets = isDraft(intent.capability) ? [] : intent.targets
  return { ...intent, targets, parameters: {} }
}

async function listRecords(folder: string) {
  const names = (await ifPresent(readdir(folder))) ?? []
  return names.filter((name) => name.endsWith('.json'))
}

/** A damaged record says nothing, and must not stop all others. */
async function read<Schema extends z.ZodType>(path: string, schema: Schema) {
  try {
    return await readRecordFile(path, schema)
  } catch (failure) {
    if (isDamage(failure)) return undefined
    throw failure
  }
}
