import { ProductError } from '../../shared/errors/ProductError.ts'
import type {
  SupervisionCommit,
  SupervisionKind,
} from '../../shared/node/routineStore/supervisionCommit.ts'
import {
  type DependencyIncident,
  dependencyIncidentSchema,
} from '../../shared/node/supervision/dependencyIncident.ts'
import { queuedDemandFingerprint } from '../../shared/node/supervision/queuedDemand.ts'
import {
  type RecoveryEpisode,
  recoveryEpisodeSchema,
} from '../../shared/node/supervision/recoveryEpisode.ts'
import {
  hasEnded,
  type WorkRecord,
  workRecordSchema,
} from '../../shared/node/supervision/workRecord.ts'
import {
  type RoutineOccurrence,
  routineOccurrenceSchema,
} from '../../shared/records/routineOccurrence.ts'
import { countSchema, hexDigestSchema } from '../../shared/records/scalars.ts'
import { isActiveOccurrence } from '../../shared/routines/occurrenceAdmission.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { assertEffectAdmission } from '../effects/effectAdmission.ts'
import { assertEffectParts, hasEffectParts, recordEffects } from '../effects/recordEffects.ts'
import { saveOccurrence } from '../runs/saveOccurrence.ts'
import { assertAcquisitionScopesKept, assertRuntimeBindingKept, isSameScope } from './workGuards.ts'

const maximumDemandGuards = 1000

interface Records {
  work?: WorkRecord
  episode?: RecoveryEpisode
  incident?: DependencyIncident
}

/**
 * Saves what belongs together in one step. Answers false, and saves nothing, when something that the
 * caller has read has changed since: it must read again and decide anew.
 */
export function commitSupervision(database: RoutineDatabase, commit: SupervisionCommit): boolean {
  assertEffectParts(commit)
  const records = parseRecords(commit)
  const guards = parseRevisionGuards(commit)
  assertDemandGuards(commit)
  const { work, episode, incident } = records
  // Whether an announced change of memory was made, or taken back, is found in the document as well.
  const isDurable = commit.effectChange?.action !== 'commit' && !commit.effectRollback

  return database.transaction(
    () => {
      const guarded = readGuardedRuns(database, commit.expectedDemand)
      const prioritized = guarded && prioritize(guarded, commit.dispatchDemand)
      if (!guarded || prioritized === null) return false

      const isCurrent = guards.every(({ kind, id, revision }) => {
        // Read first, so that a damaged record is mended before it is compared.
        database.supervision.read(kind, id)
        return database.supervision.revisionOf(kind, id) === revision
      })
      if (!isCurrent || !followsRevisions(database, commit, records)) return false
      const admitted = work && followStored(database, work, commit)
      if (admitted === null) return false
      if (episode && !isOfCurrentWork(database, episode, work)) return false

      bindOneWorkspace(database, [work, episode, incident, ...guarded])
      admitted?.save()
      if (admitted) database.supervision.save('work', admitted.work)
      if (episode) database.supervision.save('episode', episode)
      if (incident) database.supervision.save('incident', incident)
      // Last, since a run that is saved may leave a mark in the works that it concerns.
      if (prioritized) saveOccurrence(database, prioritized)
      return true
    },
    { isDurable },
  )
}

function parseRecords({ work, episode, incident }: SupervisionCommit): Records {
  return {
    work: work && workRecordSchema.parse(work),
    episode: episode && recoveryEpisodeSchema.parse(episode),
    incident: incident && dependencyIncidentSchema.parse(incident),
  }
}

function parseRevisionGuards({ expectedRevisions }: SupervisionCommit) {
  return Object.entries(expectedRevisions).map(([key, revision]) => {
    const [, kind, id] = /^(work|episode|incident):(.+)$/s.exec(key) ?? []
    if (!kind || !id || !countSchema.nullable().safeParse(revision).success) {
      throw new ProductError('validation-failed', 'Invalid routine revision guard.')
    }
    return { kind: kind as SupervisionKind, id, revision }
  })
}

function assertDemandGuards({ expectedDemand = {}, dispatchDemand }: SupervisionCommit) {
  const guards = Object.entries(expectedDemand)
  if (guards.length > maximumDemandGuards) {
    throw new ProductError('validation-failed', 'Too many queued demand guards.')
  }
  if (!guards.every(([id, fingerprint]) => id && hexDigestSchema.safeParse(fingerprint).success)) {
    throw new ProductError('validation-failed', 'Invalid queued demand guard.')
  }
  if (dispatchDemand && !Object.hasOwn(expectedDemand, dispatchDemand.occurrenceId)) {
    throw new ProductError('validation-failed', 'Queue priority requires a current source guard.')
  }
}

/** The runs whose demand the caller relies on; nothing once one of them has changed. */
function readGuardedRuns(database: RoutineDatabase, expected: Record<string, string> = {}) {
  const runs: RoutineOccurrence[] = []
  for (const [id, fingerprint] of Object.entries(expected)) {
    const run = database.readTrackedRun(id)
    if (!run || queuedDemandFingerprint(run) !== fingerprint) return null
    runs.push(run)
  }
  return runs
}

/** The run with its new place in the queue; null when it no longer waits there. */
function prioritize(runs: RoutineOccurrence[], change: SupervisionCommit['dispatchDemand']) {
  if (!change) return undefined
  const run = runs.find(({ occurrenceId }) => occurrenceId === change.occurrenceId)
  if (!run || run.state === 'running' || !isActiveOccurrence(run)) return null
  const { demand: _, ...dispatch } = run.dispatch ?? {
    queuedAt: run.scheduledFor,
    startedAt: null,
    turn: 0,
  }
  return routineOccurrenceSchema.parse({
    ...run,
    dispatch: { ...dispatch, ...(change.demand && { demand: change.demand }) },
  })
}

/** Whether each record that is written is the next one after what its caller has read. */
function followsRevisions(
  database: RoutineDatabase,
  { expectedRevisions }: SupervisionCommit,
  records: Records,
) {
  return Object.entries(records).every(([kind, record]) => {
    if (!record) return true
    const current = database.supervision.revisionOf(kind as SupervisionKind, record.id)
    const expected = expectedRevisions[`${kind as SupervisionKind}:${record.id}`]
    return expected === current && record.revision === (current === null ? 0 : current + 1)
  })
}

/**
 * The work as it may follow its stored state, with its recorded effects; null when the stored one has
 * gone another way. Throws when the commit would change what was admitted.
 */
function followStored(database: RoutineDatabase, work: WorkRecord, commit: SupervisionCommit) {
  const stored = database.supervision.read('work', work.id)
  if (!stored) {
    assertRuntimeBindingKept({}, work.checkpoint)
    if (hasEffectParts(commit) || work.effectSummary.count > 0) {
      throw new ProductError('cancelled', 'Routine mutation admission is unavailable.')
    }
    return { work, save() {} }
  }
  const isStale =
    (hasEnded(stored) && work.state !== stored.state) ||
    stored.generation > work.generation ||
    (stored.generation === work.generation && !isSameScope(stored, work))
  if (isStale) return null
  assertEffectAdmission(stored, work, commit.effectChange)
  assertAcquisitionScopesKept(stored.checkpoint, work.checkpoint)
  assertRuntimeBindingKept(stored.checkpoint, work.checkpoint)
  return recordEffects(database, stored, work, commit)
}

function isOfCurrentWork(
  database: RoutineDatabase,
  { workId, generation, state }: RecoveryEpisode,
  written: WorkRecord | undefined,
) {
  const work = written ?? database.supervision.read('work', workId)
  if (work?.id !== workId) return false
  const isStopped = work.state === 'cancelled' || work.state === 'superseded'
  if (!isStopped) return work.generation === generation
  // A work that stops moves on to its next generation, and closes the episode of the last one.
  return written !== undefined && state === 'cancelled' && generation === work.generation - 1
}

function bindOneWorkspace(
  database: RoutineDatabase,
  records: ({ workspaceId: string } | undefined)[],
) {
  const [workspaceId, another] = new Set(
    records.flatMap((record) => (record ? [record.workspaceId] : [])),
  )
  if (another !== undefined) {
    throw new ProductError('validation-failed', 'Routine records must share one workspace.')
  }
  if (workspaceId !== undefined) database.bindWorkspace(workspaceId)
}
