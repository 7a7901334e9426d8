/*
 * Lets a later turn find what was read of a source and which reads failed. Records lie under
 * digests: those of a source under its scope and exact range, failed discoveries under their
 * resource alone. A record that can't be verified or parsed is removed and counts as none, so the
 * step can be done again. One that is readable but belongs to another scope or resource ends in
 * `uncertain-outcome` and stays where it is.
 */
import * as z from 'zod'
import type { StageStore } from '../../../runtime/stages/SavedGeneration.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { sourceFailureSchema } from '../../../shared/errors/sourceFailure.ts'
import { parseJson } from '../../../shared/parseJson.ts'
import type { RoutineHistoryRange } from '../../../shared/records/routineProgress.ts'
import { offsetDateTimeSchema } from '../../../shared/records/scalars.ts'
import {
  type SourceAccess,
  sourceAccessSchema,
  sourceAccessScopeKey,
} from '../../../shared/records/sources.ts'
import { CaptureSourceRecords } from '../staging/CaptureSourceRecords.ts'
import { jsonDigest } from '../staging/jsonDigest.ts'
import {
  type SourceRecordSnapshotStore,
  SourceRecordsUnverifiedError,
} from '../staging/SourceRecordSnapshotStore.ts'
import type { SourceInventory } from '../staging/sourceInventory.ts'
import type { SourceResource } from './CollectedSources.ts'

/**
 * Being strict, it also rejects unknown keys: a saved record with one field too many is dropped
 * like a damaged one. Both schemas made from it below stay strict.
 */
const failedReadSchema = z.strictObject({
  from: offsetDateTimeSchema,
  through: offsetDateTimeSchema,
  /** That of the work which has failed: another one may try again. */
  operation: z.string().min(1),
  failure: sourceFailureSchema,
  observedAt: offsetDateTimeSchema,
})
const captureReadFailureSchema = failedReadSchema.extend({ access: sourceAccessSchema })
const captureDiscoveryFailureSchema = failedReadSchema.extend({
  resource: z.enum(['mail', 'calendar']),
})
export type CaptureReadFailure = z.infer<typeof captureReadFailureSchema>
export type CaptureDiscoveryFailure = z.infer<typeof captureDiscoveryFailureSchema>

/** What the earlier turns of a work have read and missed. */
export class SavedProgress {
  #stages: StageStore
  #snapshots: SourceRecordSnapshotStore
  #records: CaptureSourceRecords

  constructor(stages: StageStore, snapshots: SourceRecordSnapshotStore) {
    this.#stages = stages
    this.#snapshots = snapshots
    this.#records = new CaptureSourceRecords(snapshots)
  }

  /** Nothing when there is none, or none that can be trusted. */
  async inventory<Kind extends SourceResource>(
    access: SourceAccess,
    range: RoutineHistoryRange,
    resource: Kind,
  ) {
    const key = keyOf('progress', access, range)
    try {
      const saved = await this.#records.read(key, resource)
      // A wrong scope throws a plain ProductError, which the catch below passes on, so the record
      // isn't removed.
      if (saved) assertScope(saved, access, range, 'progress')
      return saved
    } catch (failure) {
      // Anything else, such as a failing store, says nothing about the record. Removing it then
      // could lose good progress.
      if (!(failure instanceof SourceRecordsUnverifiedError)) throw failure
      await this.#snapshots.remove(key)
      return undefined
    }
  }

  async saveInventory(inventory: SourceInventory) {
    // The inventory has its own `from` and `through`, so it also serves as the range of its key.
    await this.#records.save(keyOf('progress', inventory.access, inventory), inventory)
  }

  async readFailure(access: SourceAccess, range: RoutineHistoryRange) {
    const key = keyOf('failure', access, range)
    // The operation isn't compared here, so the failure of another work can come back too. The
    // caller has to look at `operation` before it relies on it.
    const saved = await this.#readRecord(key, captureReadFailureSchema)
    if (saved) assertScope(saved, access, range, 'failure')
    return saved
  }

  async saveReadFailure(failure: CaptureReadFailure) {
    await this.#stages.write(keyOf('failure', failure.access, failure), JSON.stringify(failure))
  }

  async discoveryFailure(resource: SourceResource) {
    // The key has no range in it. A newer failure replaces the older one, and the one found may be
    // from another range than the current.
    const saved = await this.#readRecord(discoveryKey(resource), captureDiscoveryFailureSchema)
    if (!saved || saved.resource === resource) return saved
    throw uncertain('Saved inventory failure has a different resource.')
  }

  async saveDiscoveryFailure(failure: CaptureDiscoveryFailure) {
    await this.#stages.write(discoveryKey(failure.resource), JSON.stringify(failure))
  }

  async removeDiscoveryFailure(resource: SourceResource) {
    await this.#stages.remove(discoveryKey(resource))
  }

  /**
   * Undefined stands both for no record and for an invalid one. The invalid one is removed first,
   * so that the next turn doesn't meet it again.
   */
  async #readRecord<Schema extends z.ZodType>(key: string, schema: Schema) {
    const text = await this.#stages.read(key)
    if (text === null) return undefined
    const { data } = schema.safeParse(parseJson(text))
    if (data === undefined) await this.#stages.remove(key)
    return data
  }
}

/** Of the accounts that a work may read. */
export function scopeKey(resource: SourceResource) {
  return jsonDigest(['task-capture-inventory-1', resource])
}

function discoveryKey(resource: SourceResource) {
  return jsonDigest(['task-capture-inventory-failure-1', resource])
}

function keyOf(
  kind: 'progress' | 'failure',
  access: SourceAccess,
  { from, through }: RoutineHistoryRange,
) {
  // The kind is part of the digest, which keeps progress and failure of the same source and range
  // apart.
  return jsonDigest([`task-capture-source-${kind}-1`, sourceAccessScopeKey(access), from, through])
}

function assertScope(
  saved: RoutineHistoryRange & { access: SourceAccess },
  access: SourceAccess,
  { from, through }: RoutineHistoryRange,
  kind: string,
) {
  // The key was made from these same values, so a difference means that the content doesn't belong
  // to its key. Times are compared as text: 10:00Z and 12:00+02:00 are the same moment but not the
  // same range.
  const isSame =
    sourceAccessScopeKey(saved.access) === sourceAccessScopeKey(access) &&
    saved.from === from &&
    saved.through === through
  if (!isSame) throw uncertain(`Saved source ${kind} has a different scope.`)
}

export function uncertain(message: string) {
  return new ProductError('uncertain-outcome', message)
}
