/*
 * Finds pending recommendations whose documents have moved on and asks the scheduler for runs that
 * check them again. reconcile() sorts the candidates, groups them by review, reserves a run id on
 * each decision and then has the run admitted; current() later fits such a run to what still
 * holds. The shared state is automaticRefresh on the stored decision: absent before the first
 * recheck, not admitted while a run is only reserved, admitted once the request is dealt with. The
 * source revisions noted with it keep the same state of a document from being checked twice.
 */
import type { RecommendationChecks } from '../../routines/scheduler/SchedulerNeeds.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RoutineStore } from '../../shared/node/routineStore/RoutineStoreOperations.ts'
import type { MaintenanceDecision } from '../../shared/records/maintenanceDecisions.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { RoutineRequest } from '../../shared/records/routineOverview.ts'
import type { MaintenanceRefresh } from '../../shared/records/routineProgress.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { recheckRequest } from './buildRecheckRequest.ts'
import {
  decisionTargets,
  maintenanceDecisionRevision,
  reviewRoutineId,
  reviewRule,
} from './decisionIdentity.ts'
import type { MaintenanceDecisionStore } from './MaintenanceDecisionStore.ts'
import { refreshedDecisionIds } from './planDecisions.ts'

interface Needs {
  workspaceId: string
  clock: Pick<SystemClock, 'now'>
  decisions: MaintenanceDecisionStore
  memory: Pick<MemoryRepository, 'readIndexed'>
  routines: Pick<RoutineStore, 'preferences' | 'activeOccurrences' | 'occurrence'>
}

type Admit = (request: RoutineRequest) => Promise<RoutineOccurrence>
/**
 * One decision within a run: its id, the revision it had when the run was asked for, and the
 * documents to judge.
 */
type Reference = MaintenanceRefresh['decisions'][number]

/**
 * Limits for one group and so for one run. Targets are counted once even if several decisions
 * share them.
 */
const mostTargets = 10
const mostDecisions = 100

/**
 * Has recommendations checked again whose documents have changed. Each state of the documents is
 * checked once. What is to be checked is saved before the run is asked for, under the run's id, so that
 * neither a crash nor a failure in between loses it or asks twice.
 */
export class MaintenanceRefreshAdmission implements RecommendationChecks {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async reconcile(admit: Admit) {
    const { workspaceId, decisions, routines } = this.#needs
    const pending = (await decisions.pending()).filter((one) => one.workspaceId === workspaceId)
    if (!pending.length) return
    const enabled = new Set(
      (await routines.preferences(workspaceId))
        .filter(({ enabled }) => enabled)
        .map(({ routineId }) => routineId),
    )
    const active = await routines.activeOccurrences(workspaceId)
    // Decisions that an active run is checking already. This holds back only new reservations;
    // older ones still have to be marked as admitted.
    const underWay = new Set(active.flatMap(refreshedDecisionIds))
    const reserved = new Map<string, MaintenanceDecision[]>()
    const changed: MaintenanceDecision[] = []
    for (const decision of pending) {
      const { ruleId, decisionId, automaticRefresh } = decision
      // Stands before the look at reservations, so a reserved recheck also waits while its routine
      // is switched off.
      if (!reviewRule(ruleId) || !enabled.has(reviewRoutineId(ruleId))) continue
      // An earlier attempt stopped between reserving and marking. Such decisions are gathered
      // under their old run id, so the same run is asked for and not another.
      if (automaticRefresh && !automaticRefresh.admitted) {
        const { occurrenceId } = automaticRefresh
        reserved.set(occurrenceId, [...(reserved.get(occurrenceId) ?? []), decision])
      } else if (!underWay.has(decisionId) && (await this.#isChanged(decision)))
        changed.push(decision)
    }
    for (const group of reserved.values()) await this.#admit(group, admit)
    for (const group of inGroups(changed)) {
      const isReserved = await this.#reserve(group)
      // The reservation was written to the stored decisions, and the objects in the group do not
      // carry it. #admit takes the run id from there, so it needs fresh copies. If reserving
      // failed because one had changed, the group is left for a later pass.
      if (isReserved) await this.#admit(await this.#readAgain(group), admit)
    }
  }

  /**
   * Gives back the run with the decisions and targets that still hold, null when none is left, and
   * a run that is no recheck as it is.
   */
  async current(run: RoutineOccurrence) {
    const { maintenanceRefresh: refresh } = run
    if (!refresh) return run
    // Only a run that has not begun in any way may take on documents it was not asked for.
    const mayGrow = run.state !== 'running' && !run.startedAt && !run.retry && !run.continuation
    const decisions: Reference[] = []
    for (const reference of refresh.decisions) {
      const decision = await this.#find(reference.decisionId)
      const isWanted =
        decision?.workspaceId === this.#needs.workspaceId &&
        decision.disposition === 'pending' &&
        maintenanceDecisionRevision(decision) === reference.revision
      const targetIds = isWanted ? await this.#currentIds(reference.targetIds) : []
      // One document that is gone drops the whole decision. If a was combined into c, targets a, b
      // become c, b: a fresh run takes c on, a started one drops the decision. If a was combined
      // into b, they become b, b, which is known, and shrink to b.
      const isWhole = targetIds.length > 0 && !targetIds.includes(undefined)
      const isKnown = targetIds.every((id) => reference.targetIds.includes(id!))
      if (isWhole && (isKnown || mayGrow))
        decisions.push({ ...reference, targetIds: [...new Set(targetIds as string[])] })
    }
    if (!decisions.length) return null
    const targetIds = [...new Set(decisions.flatMap(({ targetIds }) => targetIds))]
    return { ...run, targetIds, maintenanceRefresh: { ...refresh, decisions } }
  }

  /** Whether a document has changed since the recommendation, and since it was last checked again. */
  async #isChanged(decision: MaintenanceDecision) {
    const { automaticRefresh } = decision
    // Without an earlier recheck this is an empty set.
    const checked = new Set(automaticRefresh?.sourceRevisions.map(({ revision }) => revision))
    let isChanged = false
    for (const { documentId, revision } of sourcesOf(decision)) {
      const document = await this.#document(documentId)
      // Nothing is left to say of a memory that is gone.
      if (!document) return false
      // Another id means the document was combined with one, which counts as a change too. For
      // example, judged at r1 and now at r2 is changed; once r2 is noted it is not, until r3
      // comes.
      const isAsJudged = document.id === documentId && document.revision === revision
      if (!isAsJudged && !checked.has(document.revision)) isChanged = true
    }
    return isChanged
  }

  async #reserve(group: MaintenanceDecision[]) {
    const { decisions, clock } = this.#needs
    // One reservation for the whole group, so that its decisions end up in the same run.
    const reservation = {
      occurrenceId: crypto.randomUUID(),
      requestedAt: clock.now().toISOString(),
      admitted: false,
    }
    const notes = group.map(async (expected) => {
      const documents = await Promise.all(
        sourcesOf(expected).map(({ documentId }) => this.#document(documentId)),
      )
      // Keyed by the present id, so two sources that are one document now give a single entry.
      // Documents that are gone are left out.
      const revisions = new Map(documents.map((document) => [document?.id, document?.revision]))
      const sourceRevisions = [...revisions].flatMap(([documentId, revision]) =>
        documentId && revision ? { documentId, revision } : [],
      )
      return { expected, state: { automaticRefresh: { ...reservation, sourceRevisions } } }
    })
    return decisions.noteRefresh(await Promise.all(notes))
  }

  async #admit(group: MaintenanceDecision[], admit: Admit) {
    const { routines } = this.#needs
    const admissionId = group[0]?.automaticRefresh?.occurrenceId
    if (!admissionId) return
    // A run under this id means that the request got through earlier and only the mark is still to
    // be made.
    if (!(await routines.occurrence(admissionId))) {
      const references = await Promise.all(group.map((decision) => this.#refer(decision)))
      const decisions = references.filter(({ targetIds }) => targetIds.length)
      // If no document is left to judge, no run is asked for, but the group is marked all the same
      // and does not come back at each pass.
      if (decisions.length) {
        const request = recheckRequest(group[0]!, { decisions, automatic: true, admissionId })
        try {
          await admit(request)
          const count = decisions.length
          diagnostics.emit('maintenance.refresh-queued', { count, outcome: 'queued' })
        } catch (failure) {
          // Any other failure leaves the reservation unmarked, and a later pass tries again with
          // the same id. A final one is reported and then marked as dealt with.
          if (!isFinal(failure)) throw failure
          diagnostics.capture('maintenance.failed', failure)
        }
      }
    }
    const notes = group.map((expected) => ({
      expected,
      state: { automaticRefresh: { ...expected.automaticRefresh!, admitted: true } },
    }))
    // The result is not needed: if a decision changed meanwhile, none is marked, and the next pass
    // finds the run by its id and marks those still pending.
    await this.#needs.decisions.noteRefresh(notes)
  }

  async #refer(decision: MaintenanceDecision): Promise<Reference> {
    const ids = await this.#currentIds(decisionTargets(decision))
    // Unlike current(), this leaves out single documents that are gone and keeps the rest of the
    // decision.
    return {
      decisionId: decision.decisionId,
      revision: maintenanceDecisionRevision(decision),
      targetIds: [...new Set(ids.flatMap((id) => id ?? []))],
    }
  }

  #readAgain(group: MaintenanceDecision[]) {
    return Promise.all(group.map(({ decisionId }) => this.#needs.decisions.get(decisionId)))
  }

  /** Documents that were combined have one id now. */
  #currentIds(ids: string[]) {
    // Keeps order and length, with undefined for a document that is gone; current() depends on
    // seeing these gaps.
    return Promise.all(ids.map(async (id) => (await this.#document(id))?.id))
  }

  #document(documentId: string) {
    // A conflict counts as gone, like a document that is not found. Other failures go on to the
    // caller.
    return this.#needs.memory.readIndexed(documentId).catch(nothingWhen('not-found', 'conflict'))
  }

  #find(decisionId: string) {
    return this.#needs.decisions.get(decisionId).catch(nothingWhen('not-found'))
  }
}

/**
 * What the recommendation rests on and what it would change, both with the revision it was made
 * for. A document can appear twice.
 */
function sourcesOf({ evidenceSubjects, proposedOperations }: MaintenanceDecision) {
  return [
    ...evidenceSubjects,
    ...proposedOperations.map(({ documentId, expectedRevision: revision }) => {
      return { documentId, revision }
    }),
  ]
}

/** By their review, each small enough for one run. */
function inGroups(decisions: MaintenanceDecision[]) {
  const groups: MaintenanceDecision[][] = []
  for (const decision of decisions) {
    const routineId = reviewRoutineId(decision.ruleId)
    // Only the latest group of a review is filled up; earlier ones are not tried again. Eleven
    // decisions with one document each give groups of ten and one.
    const last = groups.findLast(([first]) => reviewRoutineId(first!.ruleId) === routineId)
    const targets = new Set([...(last ?? []), decision].flatMap(decisionTargets))
    // A decision with more than ten targets of its own is not split but gets a group to itself.
    if (last && last.length < mostDecisions && targets.size <= mostTargets) last.push(decision)
    else groups.push([decision])
  }
  return groups
}

/** Whether asking again would fail in the same way. */
function isFinal(failure: unknown) {
  // Failures that are no ProductError do not count as final, so the request is repeated later.
  return (
    failure instanceof ProductError &&
    ['conflict', 'unsupported', 'validation-failed'].includes(failure.code)
  )
}

/**
 * Makes a catch handler that turns the named failures into undefined and throws all others again.
 */
function nothingWhen(...codes: string[]) {
  return (failure: unknown) => {
    if (failure instanceof ProductError && codes.includes(failure.code)) return undefined
    throw failure
  }
}
