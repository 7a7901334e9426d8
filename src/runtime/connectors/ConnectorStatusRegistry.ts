/*
 * Keeps two kinds of knowledge about connectors: what runs were shown, held in memory, and when
 * connectors were last read with success, held on disk. Sightings enter through observe, which
 * files them both under their run and under all runs together, and leave through seen. Reads enter
 * through recordRead, which writes a receipt file and then folds a successful read into
 * last-use.json. Both sides file by the key from connectorKey, so that their entries can be
 * matched.
 */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { eachInParallel } from '../../shared/eachInParallel.ts'
import { latestTimestamp } from '../../shared/errors/latestTimestamp.ts'
import { RecordFile } from '../../shared/node/storage/RecordFile.ts'
import { writeJsonAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import type { ConnectorOperation, ConnectorReceipt } from '../../shared/records/connectors.ts'
import { offsetDateTimeSchema } from '../../shared/records/scalars.ts'

/** What connectors were seen to offer: by their keys, and then by capability. */
export type SeenConnectors = ReadonlyMap<string, ReadonlyMap<string, SeenCapability>>

interface SeenCapability {
  lastObservedAt: string
  inputFields: Set<string>
}

type Sightings = Map<string, Map<string, SeenCapability>>

const useSchema = z.object({
  lastSuccessfullyUsedAt: offsetDateTimeSchema,
  capabilities: z.record(z.string(), offsetDateTimeSchema),
})
const lastUseSchema = z.object({
  schemaVersion: z.literal(1),
  connectors: z.record(z.string(), useSchema),
})
export type ConnectorUse = z.infer<typeof useSchema>

interface Sighting {
  operation: ConnectorOperation
  inputFields?: string[]
  occurredAt: string
  runId: string
}

/**
 * Bounds the memory that sightings by run take up; the map of all runs isn't cut by it.
 */
const mostRuns = 100
const receiptRetentionMs = 30 * 24 * 60 * 60_000
const mostInputFields = 100

/** Which tools the runs of this session were shown, and when each source was last read. */
export class ConnectorStatusRegistry {
  #receipts: string
  #lastUse: RecordFile<typeof lastUseSchema>
  #all: Sightings = new Map()
  #byRun = new Map<string, Sightings>()

  constructor(folder: string) {
    this.#receipts = join(folder, 'read-receipts')
    this.#lastUse = new RecordFile(join(folder, 'last-use.json'), lastUseSchema, {
      async setAside() {},
    })
  }

  observe({ runId, ...sighting }: Sighting) {
    let ofRun = this.#byRun.get(runId)
    if (!ofRun) {
      ofRun = new Map()
      this.#byRun.set(runId, ofRun)
      // A Map keeps the order of insertion, so its first key is the run that was first seen
      // longest ago. The 101st run pushes that one out, even if it was observed again since.
      if (this.#byRun.size > mostRuns) this.#byRun.delete(this.#byRun.keys().next().value!)
    }
    note(this.#all, sighting)
    note(ofRun, sighting)
  }

  async removeOldReceipts() {
    // ISO times sort as text in order of time, so old receipts are found by name, without opening
    // them. If the folder can't be read, as before the first receipt, there is nothing to remove.
    const oldest = new Date(Date.now() - receiptRetentionMs).toISOString()
    // Their names begin with their times.
    const names = (await readdir(this.#receipts).catch(() => [])).filter((name) => name < oldest)
    await eachInParallel(names, (name) => rm(join(this.#receipts, name), { force: true }))
  }

  /** Without a run, what all of them have seen. */
  seen(runId?: string): SeenConnectors {
    // A run that is unknown, or was pushed out, gets an empty map and not the sightings of the
    // others. The maps are handed out live, so later sightings show up in them.
    return runId === undefined ? this.#all : (this.#byRun.get(runId) ?? new Map())
  }

  async recordRead(receipt: ConnectorReceipt) {
    const { occurredAt, receiptId, status, capability } = receipt
    // Windows allows no colons in file names. The id keeps two reads of the same moment apart.
    const name = `${occurredAt.replaceAll(':', '-')}-${receiptId}.json`
    await writeJsonAtomically(join(this.#receipts, name), receipt)
    // A failed read leaves its receipt, but doesn't count as a use.
    if (status !== 'succeeded') return
    await this.#lastUse.update((stored) => {
      const connectors: Record<string, ConnectorUse> = stored?.connectors ?? {}
      const key = connectorKey(receipt)
      const { lastSuccessfullyUsedAt, capabilities = {} } = connectors[key] ?? {}
      // Reads side by side may end in another order than they are told here.
      const latest = (known: unknown) => latestTimestamp(known, occurredAt) ?? occurredAt
      const use = {
        lastSuccessfullyUsedAt: latest(lastSuccessfullyUsedAt),
        capabilities: { ...capabilities, [capability]: latest(capabilities[capability]) },
      }
      return { schemaVersion: 1, connectors: { ...connectors, [key]: use } }
    })
  }

  /** By connector. */
  async lastUse(): Promise<Record<string, ConnectorUse>> {
    // Empty until a first read has succeeded.
    return (await this.#lastUse.read())?.connectors ?? {}
  }
}

export interface ProviderConnector {
  runtimeProviderId: string | null
  connectorId: string
}

/** Gmail through Claude is another connector than Gmail through ChatGPT. */
export function connectorKey({ runtimeProviderId, connectorId }: ProviderConnector) {
  // A connector without a provider gets the word null in its key, as in 'null:gmail'.
  return `${runtimeProviderId}:${connectorId}`
}

function note(
  connectors: Sightings,
  { operation, inputFields = [], occurredAt }: Omit<Sighting, 'runId'>,
) {
  const key = connectorKey(operation)
  const capabilities = connectors.get(key) ?? new Map<string, SeenCapability>()
  connectors.set(key, capabilities)
  const known = capabilities.get(operation.capability)
  // Names are trimmed before blank ones are dropped: [' to ', '  '] leaves ['to'].
  const names = inputFields.map((name) => name.trim().slice(0, 200)).filter(Boolean)
  // What is known comes first, so the cut at 100 drops newcomers and no name that is already kept.
  const fields = [...(known?.inputFields ?? []), ...names]
  capabilities.set(operation.capability, {
    lastObservedAt: occurredAt,
    inputFields: new Set(fields.slice(0, mostInputFields)),
  })
}
