/*
 * Turns the diagnostic log into a ZIP that a window can page through as a preview and then fetch
 * as bytes. Preparing reads the log, keeps the requested hours, compresses them and drops old
 * records until the result fits, then holds it in memory under the window's number. Paging and
 * fetching look it up by window and id, and refuse it once its time is over or the log's
 * generation has changed. An abort signal goes along through reading and compressing, so a newer
 * preparation or a cancel ends an older one.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../../errors/ProductError.ts'
import {
  type DiagnosticEnvironment,
  DiagnosticLimits,
  type DiagnosticPreview,
  type DiagnosticPreviewPage,
  type DiagnosticRecord,
} from '../../records/diagnostics.ts'
import { compressDiagnostics } from './compressDiagnostics.ts'
import type { DiagnosticLogger } from './DiagnosticLogger.ts'
import type { DiagnosticLogStore } from './DiagnosticLogStore.ts'

interface Needs {
  store: DiagnosticLogStore
  logger: DiagnosticLogger
  now?: () => number
  /** The largest export. */
  maximumBytes?: number
}

interface PreparedExport {
  preview: DiagnosticPreview
  records: DiagnosticRecord[]
  bytes: Buffer
  /**
   * The log's generation when it was read; a different one later means the log was cleared.
   */
  generation: string
  expiry: NodeJS.Timeout
}

const pageLength = 50
const maximumEnvironments = 100

/**
 * Lets the user see exactly what an export holds before it leaves the computer. Each window has one
 * at most, kept for some minutes and only as long as the log isn't cleared.
 */
export class DiagnosticExports {
  #needs: Required<Needs>
  /**
   * Holds the latest preparation of a window, which is the one that a cancel must reach.
   */
  #preparing = new Map<number, AbortController>()
  #prepared = new Map<number, PreparedExport>()

  constructor({
    store,
    logger,
    now = Date.now,
    maximumBytes = DiagnosticLimits.exportBytes,
  }: Needs) {
    this.#needs = { store, logger, now, maximumBytes }
  }

  /** Prepares the window's export of the last hours, in place of an earlier one. */
  async prepare(windowId: number, hours: number): Promise<DiagnosticPreview> {
    // Runs before the first await, so of two calls in a row the second has already aborted the
    // first when either continues.
    this.cancel(windowId)
    const preparation = new AbortController()
    this.#preparing.set(windowId, preparation)
    try {
      const prepared = await this.#make(hours, preparation.signal)
      // A cancel that came during the last wait inside #make would otherwise still store its
      // export.
      preparation.signal.throwIfAborted()
      // The timer frees the memory even if nobody asks again, and unref keeps it from holding the
      // process open. It can't hit a later export, because replacing one clears its timer first.
      const expiry = setTimeout(() => this.cancel(windowId), DiagnosticLimits.previewMs).unref()
      this.#prepared.set(windowId, { ...prepared, expiry })
      return prepared.preview
    } finally {
      // A newer call may have put its own controller here, and removing that would leave it beyond
      // the reach of cancel.
      if (this.#preparing.get(windowId) === preparation) this.#preparing.delete(windowId)
    }
  }

  async page(windowId: number, id: string, offset = 0): Promise<DiagnosticPreviewPage> {
    const { preview, records } = await this.#find(windowId, id)
    // With 120 records, offset 100 gives the last 20, and an offset past the end gives an empty
    // page.
    return { preview, offset, records: records.slice(offset, offset + pageLength) }
  }

  /** The ZIP file, exactly as it was previewed. */
  async exportBytes(windowId: number, id: string) {
    return (await this.#find(windowId, id)).bytes
  }

  /** Forgets the window's export, and stops the preparation of one. */
  cancel(windowId: number) {
    this.#preparing
      .get(windowId)
      ?.abort(new ProductError('cancelled', 'Diagnostic export cancelled.'))
    clearTimeout(this.#prepared.get(windowId)?.expiry)
    this.#prepared.delete(windowId)
  }

  /**
   * The generation is compared last because it has to be read from the store; a wrong id or a
   * passed time is settled without that. All three cases end in the same error.
   */
  async #find(windowId: number, id: string) {
    const prepared = this.#prepared.get(windowId)
    const { store, now } = this.#needs
    if (
      prepared?.preview.id === id &&
      Date.parse(prepared.preview.expiresAt) > now() &&
      prepared.generation === (await store.generation())
    ) {
      return prepared
    }
    throw new ProductError('not-found', 'This diagnostic preview expired. Prepare a new preview.')
  }

  async #make(hours: number, signal: AbortSignal) {
    const { store, logger, now, maximumBytes } = this.#needs
    const log = await logger.read()
    signal.throwIfAborted()
    const environments = distinct(log.environments)
    // Of 130 distinct environments the last 100 stay, and 30 are reported as omitted.
    const recordedEnvironments = environments.slice(-maximumEnvironments)
    const since = now() - hours * 3_600_000
    // Unreadable entries count as omitted from the start, but records older than the requested
    // hours do not.
    const contents: Contents = {
      hours,
      records: log.records.filter(({ timestamp }) => Date.parse(timestamp) >= since),
      omitted: log.invalid,
      environment: logger.environment,
      recordedEnvironments,
      omittedEnvironments: environments.length - recordedEnvironments.length,
      dropped: log.dropped,
      available: log.available,
    }
    let bytes = await compressDiagnostics(filesOf(contents), signal)
    while (bytes.length > maximumBytes) {
      if (contents.records.length === 0) {
        throw new ProductError('internal', 'Diagnostic summary exceeds export limit.')
      }
      // Rounding up removes at least one record, so the loop ends: 425 records lose 64, and a
      // single one loses itself.
      const oldest = Math.ceil(contents.records.length * 0.15)
      contents.records = contents.records.slice(oldest)
      // Must change before compressing again, since the README inside the archive states this
      // number.
      contents.omitted += oldest
      bytes = await compressDiagnostics(filesOf(contents), signal)
    }
    // If the log was cleared during compression, these records are meant to be gone, so the export
    // is given up.
    if ((await store.generation()) !== log.generation) {
      throw new ProductError('cancelled', 'Logs changed. Prepare a new preview.')
    }
    const { records } = contents
    const { generation } = log
    return { preview: describe(contents, bytes, now()), records, bytes, generation }
  }
}

/** What one export holds and says of itself. */
interface Contents {
  hours: number
  records: DiagnosticRecord[]
  omitted: number
  environment: DiagnosticEnvironment
  recordedEnvironments: DiagnosticEnvironment[]
  omittedEnvironments: number
  dropped: number
  available: boolean
}

/**
 * Takes the first and last records as oldest and newest, so they must be in time order; without
 * records both are null. One omitted record, dropped record or omitted environment is enough to
 * mark the export incomplete.
 */
function describe(contents: Contents, bytes: Buffer, now: number): DiagnosticPreview {
  const { records, omitted, omittedEnvironments, dropped, available } = contents
  return {
    id: randomUUID(),
    expiresAt: new Date(now + DiagnosticLimits.previewMs).toISOString(),
    recordCount: records.length,
    omitted,
    zipBytes: bytes.length,
    oldestAt: records[0]?.timestamp ?? null,
    newestAt: records.at(-1)?.timestamp ?? null,
    environment: contents.environment,
    incomplete: !available || omitted + dropped + omittedEnvironments > 0,
    recordedEnvironments: contents.recordedEnvironments,
    omittedEnvironments,
    dropped,
  }
}

function filesOf(contents: Contents) {
  const environment = {
    current: contents.environment,
    recorded: contents.recordedEnvironments,
  }
  const explanation = [
    'Tavrin local diagnostics',
    'Technical events only. No transcripts, workspace files, screenshots or crash dumps.',
    `Requested hours: ${contents.hours}`,
    `Omitted records: ${contents.omitted}`,
    `Omitted environment versions: ${contents.omittedEnvironments}`,
    `Dropped during logging: ${contents.dropped}`,
    `Logging available: ${contents.available}`,
  ]
  const records = contents.records.map((record) => JSON.stringify(record))
  return new Map([
    ['application.jsonl', Buffer.from(`${records.join('\n')}\n`)],
    ['environment.json', Buffer.from(JSON.stringify(environment, null, 2))],
    ['README.txt', Buffer.from(`${explanation.join('\n')}\n`)],
  ])
}

/**
 * Compares by JSON text. A repeated environment keeps the place where it first appeared, so A, B,
 * A gives A, B.
 */
function distinct(environments: DiagnosticEnvironment[]) {
  return [...new Map(environments.map((one) => [JSON.stringify(one), one])).values()]
}
