/*
 * Compares a routine's old and new preference and, when its access changed, closes the recoveries
 * that waited for a sign-in under the old one. Readable failed runs are gathered with their works
 * and episodes, then one `AccessChange` goes through them, noting which works it superseded and
 * which dependencies it touched. Incidents are settled after the last recovery, since they are
 * judged by the episodes that remain open by then. Retirements are saved before the issues are
 * projected anew.
 */
import * as z from 'zod'
import type { RecoveryEpisode } from '../../shared/node/supervision/recoveryEpisode.ts'
import { usesRunProfile } from '../../shared/node/supervision/workIdentity.ts'
import {
  canGoOn,
  hasEnded,
  hasNoEffects,
  type WorkRecord,
} from '../../shared/node/supervision/workRecord.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import { type IssueRetirement, issueRetirementSchema } from '../../shared/records/routineStorage.ts'
import type { RoutinePreference } from '../../shared/records/routines.ts'
import { sourceAccessSchema } from '../../shared/records/sources.ts'
import { accessScopeKey, retirementScopeKey } from '../../shared/routines/issueKeys.ts'
import {
  isFailureState,
  receiptHasEffects,
  routineOfStep,
} from '../../shared/routines/stepReceipts.ts'
import { isUnreadable } from '../database/integrityError.ts'
import type { RoutineDatabase } from '../database/RoutineDatabase.ts'
import { saveRetirements } from '../issues/retirements.ts'
import { reproject } from '../issues/savedIssues.ts'
import { findRecords } from '../work/findRecords.ts'
import { hasFencedWork, linkedWorks } from '../work/linkedWorks.ts'
import { activeRuns } from './activeRuns.ts'

/** A failed run with its works, of which some wait for the user to sign in. */
interface Recovery {
  source: RoutineOccurrence
  units: { work: WorkRecord; episode: RecoveryEpisode | null }[]
}

/**
 * Ends the recoveries that wait for the user to sign in with an AI account that the routine no longer
 * uses. They could never go on, and their notices would ask for a sign-in that helps nobody.
 */
export function supersedeAuthorization(
  database: RoutineDatabase,
  previous: RoutinePreference | undefined,
  next: RoutinePreference,
) {
  if (!changesRoutineAccess(previous, next)) return
  const change = new AccessChange(database, next)
  for (const recovery of waitingRecoveries(database, next)) change.supersede(recovery)
  change.settleIncidents()
  if (change.retirements.length) {
    saveRetirements(database, change.retirements)
    reproject(database, next.workspaceId)
  }
}

/**
 * A first save changes nothing, as there is no old access to lose. Turning a routine off counts,
 * turning it on doesn't.
 */
function changesRoutineAccess(previous: RoutinePreference | undefined, next: RoutinePreference) {
  if (!previous) return false
  // Missing parts become null, so a profile that lacks a field equals one that holds null there.
  // The array keeps the three parts apart and in a fixed order.
  const account = ({ runProfile }: RoutinePreference) =>
    JSON.stringify([
      runProfile?.providerId ?? null,
      runProfile?.connectionId ?? null,
      runProfile?.accountScope ?? null,
    ])
  // Without a profile of its own a routine gives three nulls before and after, so the account
  // comparison can't see another default. Only the profile revision tells: from 3 to 4, say, with
  // no `runProfile`, counts as changed access.
  const hasNewDefault = !next.runProfile && previous.profileRevision !== next.profileRevision
  return (previous.enabled && !next.enabled) || account(previous) !== account(next) || hasNewDefault
}

/** Those of which all can be read: what can't be read may have changed something. */
function waitingRecoveries(database: RoutineDatabase, next: RoutinePreference): Recovery[] {
  const { workspaceId, routineId } = next
  const waiting = findRecords(database, 'work', { workspaceId, routineId, state: 'waiting' })
  // Several waiting works may stem from one run; the set makes sure that it is handled once.
  const sourceIds = new Set(waiting.map(({ checkpoint }) => checkpoint.sourceOccurrenceId))
  return [...sourceIds].flatMap((id) => {
    if (typeof id !== 'string') return []
    try {
      const source = database.readTrackedRun(id)
      const works = linkedWorks(database, workspaceId, id)
      if (!source || hasFencedWork(database, workspaceId, id)) return []
      const units = works.map((work) => ({
        work,
        episode: database.supervision.read('episode', `${work.id}:${work.generation}`),
      }))
      // The fence check is made for the run as a whole, but only works of this routine become
      // units, since a run can hold several routines. Each episode was looked up by the work's
      // present generation, which superseding raises, so it has to be read beforehand.
      return [{ source, units: units.filter(({ work }) => work.routineId === routineId) }]
    } catch (failure) {
      if (isUnreadable(failure)) return []
      throw failure
    }
  })
}

/** What one changed preference ends. */
class AccessChange {
  readonly retirements: IssueRetirement[] = []
  readonly #database: RoutineDatabase
  readonly #next: RoutinePreference
  readonly #settledAt: string
  /**
   * Works linked to runs that are active when the change begins. `#hasLostAccess` leaves them
   * alone, even if they fit otherwise.
   */
  readonly #activeWorkIds: Set<string>
  readonly #superseded = new Set<string>()
  /**
   * Dependency keys of the cancelled episodes, which tell `settleIncidents` where to look.
   */
  readonly #dependencies = new Set<string>()

  constructor(database: RoutineDatabase, next: RoutinePreference) {
    this.#database = database
    this.#next = next
    this.#settledAt = new Date(next.updatedAt).toISOString()
    this.#activeWorkIds = new Set(
      activeRuns(database, next.workspaceId).flatMap(({ workspaceId, occurrenceId }) =>
        linkedWorks(database, workspaceId, occurrenceId).map(({ id }) => id),
      ),
    )
  }

  /**
   * Handles one failed run in two passes: first the recovery works that wait for a sign-in, then
   * the root works they were to recover. Nothing is touched if the run isn't in a failure state, a
   * step of this routine had effects, or a work that hasn't ended may have had some.
   */
  supersede({ source, units }: Recovery) {
    const hasEffects = source.stepReceipts.some(
      (receipt) =>
        routineOfStep(source, receipt.stepId) === this.#next.routineId &&
        receiptHasEffects(receipt),
    )
    const isHarmless = units.every(({ work }) => hasEnded(work) || hasNoEffects(work))
    if (!isFailureState(source.state) || hasEffects || !isHarmless) return

    const recovering = units.filter(({ work }) => work.checkpoint.recoveryTarget !== undefined)
    const waiting = recovering.filter(
      ({ work, episode }) => episode?.state === 'authorization' && this.#hasLostAccess(work),
    )
    for (const { work, episode } of waiting) {
      this.#supersedeWork(work)
      this.#cancelEpisode(episode!)
      this.retirements.push(retirementOf(source, work))
    }
    // The roots may only go when no recovery is left that could still go on. With two recoveries,
    // one superseded here and one still running, the roots stay; if the other has ended, they go
    // too.
    const isOver = recovering.every(({ work }) => hasEnded(work) || this.#superseded.has(work.id))
    if (!waiting.length || !isOver) return
    for (const { work, episode } of units) {
      const isRoot = work.checkpoint.recoveryTarget === undefined
      // A root with an open episode of its own is still being dealt with, so it is kept.
      if (isRoot && !isOpen(episode) && this.#hasLostAccess(work)) this.#supersedeWork(work)
    }
  }

  /** Ends the incidents for which nothing waits any more. */
  settleIncidents() {
    const { workspaceId } = this.#next
    for (const dependencyKey of this.#dependencies) {
      const episodes = findRecords(this.#database, 'episode', { workspaceId, dependencyKey })
      // Either false, which adds nothing when spread below, or the fields that close an incident.
      // The episodes cancelled by `supersede` are already saved here and no longer count as open,
      // so this method has to run after it.
      const ended = !episodes.some(isOpen) && {
        state: 'obsolete' as const,
        settledAt: this.#settledAt,
        probeLeaseUntil: null,
        authorizationLease: null,
      }
      for (const incident of findRecords(this.#database, 'incident', {
        workspaceId,
        dependencyKey,
      })) {
        if (incident.state === 'resolved' || incident.state === 'obsolete') continue
        const { materialDemand, escalation, revision } = incident
        // Demand from superseded works is taken out even if the incident stays open. With evidence
        // from works a and b, of which a was superseded, b's remains and the escalation is
        // unchanged. If both were superseded, the demand becomes null and a
        // 'material-service-loss' falls back to 'none', while another escalation stays.
        const evidence = (materialDemand?.evidence ?? []).filter(
          ({ workId }) => !this.#superseded.has(workId),
        )
        const isNeeded = !ended && evidence.length > 0
        const isLoss = escalation === 'material-service-loss'
        this.#database.supervision.save('incident', {
          ...incident,
          ...ended,
          revision: revision + 1,
          materialDemand: isNeeded && materialDemand ? { ...materialDemand, evidence } : null,
          escalation: ended || (isLoss && !isNeeded) ? 'none' : escalation,
        })
      }
    }
  }

  /**
   * A work without effects that could go on and belongs to no active run loses access when the
   * routine is off, has no profile of its own, or has one that the work doesn't use.
   */
  #hasLostAccess(work: WorkRecord) {
    const { enabled, runProfile } = this.#next
    const isFree = canGoOn(work) && hasNoEffects(work) && !this.#activeWorkIds.has(work.id)
    return isFree && (!enabled || !runProfile || !usesRunProfile(work, runProfile))
  }

  /**
   * The raised generation sets the record apart from the attempt that was waiting. The `work`
   * object in the unit keeps its old state, so later steps must ask `#superseded` instead.
   */
  #supersedeWork(work: WorkRecord) {
    this.#superseded.add(work.id)
    this.#database.supervision.save('work', {
      ...work,
      revision: work.revision + 1,
      generation: work.generation + 1,
      state: 'superseded',
      settledAt: this.#settledAt,
      checkpoint: {
        ...work.checkpoint,
        supersededReason: this.#next.enabled ? 'access-changed' : 'disabled',
      },
    })
  }

  #cancelEpisode(episode: RecoveryEpisode) {
    this.#dependencies.add(episode.dependencyKey)
    this.#database.supervision.save('episode', {
      ...episode,
      revision: episode.revision + 1,
      state: 'cancelled',
      completedAt: this.#settledAt,
    })
  }
}

/**
 * A work without an episode has nothing open.
 */
function isOpen(episode: RecoveryEpisode | null) {
  return episode !== null && episode.state !== 'resolved' && episode.state !== 'cancelled'
}

/** Ends the notices of a failure, but not those of a later one. */
function retirementOf(source: RoutineOccurrence, work: WorkRecord) {
  // A recovery problem without readable source access still gives a retirement, only with a scope
  // that names no access. `through` takes the time at which the failure was observed, else the
  // run's completion, else its scheduled time, so that later failures keep their notices.
  const { workspaceId, routineId, checkpoint } = work
  const problem = z
    .object({ sourceAccess: sourceAccessSchema })
    .safeParse(checkpoint.recoveryProblem)
  return issueRetirementSchema.parse({
    workspaceId,
    routineId,
    scope: retirementScopeKey(accessScopeKey(source), problem.data?.sourceAccess),
    stepId: checkpoint.stepId,
    targetId: checkpoint.recoveryTarget,
    through: checkpoint.failureObservedAt ?? source.completedAt ?? source.scheduledFor,
  })
}
