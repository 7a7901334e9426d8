import { randomUUID } from 'node:crypto'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { liesTooFarAhead } from '../../routines/schedule/liesTooFarAhead.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { readRecordFile } from '../../shared/node/storage/readRecordFile.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import { hexDigestSchema } from '../../shared/records/scalars.ts'
import {
  type CaptureReceipt,
  type CaptureStatus,
  captureReceiptSchema,
  captureStatusSchema,
} from '../../shared/records/taskCapture.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { TaskSuggestions } from '../suggestions/TaskSuggestions.ts'

const timeSchema = z.string().refine((time) => !Number.isNaN(Date.parse(time)))

/** A range of history that was captured. */
const coveredRangeSchema = z
  .object({ from: timeSchema, through: timeSchema, completedAt: z.string() })
  .refine(({ from, through }) => Date.parse(from) < Date.parse(through))
type CoveredRange = z.infer<typeof coveredRangeSchema>

/** Whoever finds a damaged part goes on without it: at worst, some evidence is read once more. */
const checkpointSchema = z.object({
  schemaVersion: z.literal(2).catch(2),
  /** The end of the last range whose sources were all read. */
  lastSucceededAt: timeSchema.nullable().catch(null),
  /** Where the first range began, while none has succeeded. */
  unfinishedFrom: timeSchema.nullable().catch(null),
  /** Since when passes have looked through saved evidence alone. */
  waitingSince: timeSchema.nullable().catch(null),
  coveredRanges: z
    .array(z.unknown())
    .catch([])
    .transform((ranges) =>
      ranges.flatMap((range) => coveredRangeSchema.safeParse(range).data ?? []),
    ),
  /**
   * The same for each account, by its digest: while one of them can't be read, the others need not
   * begin anew each morning.
   */
  accounts: z.record(hexDigestSchema, timeSchema).catch({}),
})
export type CaptureCheckpoint = z.infer<typeof checkpointSchema>

const none = checkpointSchema.parse({})

export type NewReceipt = Omit<CaptureReceipt, 'schemaVersion' | 'receiptId'>

/** What task capture keeps in the workspace: how far it has come, how it stands, and its receipts. */
export class CaptureFiles {
  #folder: string
  #suggestions: Pick<TaskSuggestions, 'verifyCapturePlacement'>
  #clock: Pick<SystemClock, 'now'>

  constructor(
    workspace: string,
    suggestions: Pick<TaskSuggestions, 'verifyCapturePlacement'>,
    clock: Pick<SystemClock, 'now'>,
  ) {
    this.#folder = join(workspace, productFolder, 'obligations')
    this.#suggestions = suggestions
    this.#clock = clock
  }

  async checkpoint(): Promise<CaptureCheckpoint> {
    const file = join(this.#folder, 'checkpoints.json')
    const saved = await readRecordFile(file, checkpointSchema).catch(reportUnreadable)
    return saved ? withoutTimesAhead(saved, this.#clock.now()) : none
  }

  async writeCheckpoint(checkpoint: CaptureCheckpoint) {
    await writeJsonAtomically(join(this.#folder, 'checkpoints.json'), checkpoint)
  }

  async status(): Promise<CaptureStatus> {
    const file = join(this.#folder, 'capture-status.json')
    const saved = await readRecordFile(file, captureStatusSchema).catch(reportUnreadable)
    if (saved) return saved
    const { coveredRanges, lastSucceededAt } = await this.checkpoint()
    const backfill = coveredRanges.length > 0 ? 'complete' : 'pending'
    return { phase: 'idle', backfill, lastAttemptedAt: null, lastSucceededAt, message: null }
  }

  async writeStatus(status: CaptureStatus) {
    const file = join(this.#folder, 'capture-status.json')
    await writeJsonAtomically(file, captureStatusSchema.parse(status))
    return status
  }

  /** A receipt is written once and never again. */
  async writeReceipt(fields: NewReceipt): Promise<CaptureReceipt> {
    const receipt = captureReceiptSchema.parse({
      schemaVersion: 1,
      receiptId: randomUUID(),
      ...fields,
    })
    await mkdir(join(this.#folder, 'receipts'), { recursive: true })
    const text = `${JSON.stringify(receipt, null, 2)}\n`
    await writeFile(this.#receiptFile(receipt), text, { flag: 'wx', mode: 0o600 })
    return receipt
  }

  /** The last receipts, the newest first. */
  async activity(limit = 50): Promise<CaptureReceipt[]> {
    const folder = join(this.#folder, 'receipts')
    const names = (await readdir(folder).catch(reportUnreadable)) ?? []
    const latest = names
      .filter((name) => name.endsWith('.json'))
      .sort()
      .reverse()
      .slice(0, Math.min(Math.max(limit, 1), 100))
    const receipts = await Promise.all(
      latest.map((name) =>
        readRecordFile(join(folder, name), captureReceiptSchema).catch(reportUnreadable),
      ),
    )
    return receipts.filter((receipt) => receipt !== undefined)
  }

  /**
   * Whether all that a receipt tells still is so. `superseded`: the user has gone on with a task since.
   */
  async verifyReceipt(given: CaptureReceipt): Promise<'verified' | 'superseded' | 'uncertain'> {
    const receipt = captureReceiptSchema.parse(given)
    const { receiptId, outcome, errorCode, placements = [] } = receipt
    if (!/^[\w-]{1,200}$/.test(receiptId) || outcome !== 'succeeded' || errorCode !== null)
      return 'uncertain'
    const saved = await readRecordFile(this.#receiptFile(receipt), captureReceiptSchema).catch(
      reportUnreadable,
    )
    const count = (wanted: string) => placements.filter(({ kind }) => kind === wanted).length
    const isTrue =
      isSameJson(saved, receipt) &&
      count('accepted') === receipt.automaticallyAdded &&
      count('queued') === receipt.reviewQueued
    if (!isTrue) return 'uncertain'
    let verdict: 'verified' | 'superseded' = 'verified'
    for (const placement of placements) {
      const found = await this.#suggestions.verifyCapturePlacement(placement)
      if (found === 'uncertain') return found
      if (found === 'superseded') verdict = found
    }
    return verdict
  }

  #receiptFile({ completedAt, receiptId }: CaptureReceipt) {
    const name = `${completedAt.replaceAll(':', '-')}-${receiptId}.json`
    return join(this.#folder, 'receipts', name)
  }
}

/** After a clock that was ahead, nothing would be captured for as long. */
function withoutTimesAhead(checkpoint: CaptureCheckpoint, now: Date): CaptureCheckpoint {
  const known = (time: string | null) => (time && liesTooFarAhead(time, now) ? null : time)
  const { lastSucceededAt, unfinishedFrom, waitingSince, accounts } = checkpoint
  return {
    ...checkpoint,
    lastSucceededAt: known(lastSucceededAt),
    unfinishedFrom: known(unfinishedFrom),
    waitingSince: known(waitingSince),
    accounts: Object.fromEntries(Object.entries(accounts).filter(([, time]) => known(time))),
  }
}

/** The ranges with a new one, in place of the same range of before. */
export function mergeCoveredRange(ranges: readonly CoveredRange[], added: CoveredRange) {
  const others = ranges.filter(
    ({ from, through }) => from !== added.from || through !== added.through,
  )
  return [...others, added].sort((a, b) => (a.from < b.from ? -1 : 1))
}

function reportUnreadable(failure: unknown): undefined {
  if (systemErrorCode(failure) === 'ENOENT') return
  diagnostics.capture('capture.storage-issue', failure, {
    routineId: 'task-capture',
    stage: 'storage',
  })
}
