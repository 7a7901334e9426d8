/*
 * Closes a finished recheck by comparing the run's judgments with the memory as it is now. For
 * each decision in the run, assess reports an outcome only if something stands in the way of a
 * conclusion. Without one the decision is resolved as superseded or resolved elsewhere; with one
 * it stays pending and the outcome is noted on it. The run's replacement recommendations must
 * already be stored when this is called, since they are looked up among the pending ones.
 */
import type { ReviewedJudgment } from '../../routines/memory/reviews/ReviewDecisions.ts'
import { ifFound } from '../../shared/errors/ifFound.ts'
import { describeRecheckOutcome } from '../../shared/health/describeRecheckOutcome.ts'
import type {
  DecisionRefresh,
  MaintenanceDecision,
} from '../../shared/records/maintenanceDecisions.ts'
import type { RoutineOccurrence } from '../../shared/records/routineOccurrence.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'
import { maintenanceDecisionRevision } from './decisionIdentity.ts'
import type { MaintenanceDecisionStore } from './MaintenanceDecisionStore.ts'

interface Sources {
  store: MaintenanceDecisionStore
  memory: MemoryRepository
  clock: Pick<SystemClock, 'now'>
}

/**
 * Ends the recheck of recommendations: each is replaced, or is settled since nothing is left to
 * recommend, or stays with a note. Answers the first such note.
 */
export async function settleRecheck(
  { store, memory, clock }: Sources,
  run: RoutineOccurrence,
  judgments: ReviewedJudgment[],
) {
  let text: string | null = null
  for (const { decisionId, revision, targetIds } of run.maintenanceRefresh?.decisions ?? []) {
    await memory.withWrite(async () => {
      const decision = await store.get(decisionId)
      const isOpen = decision.disposition === 'pending'
      // The decision may have been answered or changed while the recheck ran; then the result no
      // longer applies to it. This return leaves just the callback, so the remaining decisions are
      // still handled.
      if (!isOpen || maintenanceDecisionRevision(decision) !== revision) return
      const refresh = await assess(memory, targetIds, judgments)
      if (!refresh.outcome) {
        const isReplaced = (await store.pending()).some(
          ({ supersedesDecisionId }) => supersedesDecisionId === decisionId,
        )
        const disposition = isReplaced ? 'superseded' : 'resolved-elsewhere'
        await store.resolve(decision, {
          disposition,
          userRationale: settledText,
          // Otherwise the change that led to the recheck would also bring the recommendation back.
          evidenceRevisions: await currentRevisions(memory, decision),
        })
        return
      }
      const { occurrenceId } = run
      const { outcome, checkedTargets, totalTargets } = refresh
      const lastRefresh: DecisionRefresh = {
        occurrenceId,
        checkedAt: clock.now().toISOString(),
        outcome,
        checkedTargets,
        totalTargets,
      }
      await store.noteRefresh([{ expected: decision, state: { lastRefresh } }])
      // Later notes are stored on their decisions too, but the first text is the one returned.
      text ??= describeRecheckOutcome(lastRefresh)
    })
  }
  return text
}

const settledText =
  'Rechecked against current memory. Any updated proposal is listed separately; the old proposal was not applied.'

async function currentRevisions(
  memory: MemoryRepository,
  { evidenceSubjects, evidenceRevisions }: MaintenanceDecision,
) {
  // Without subjects there is nothing to read anew, so the recorded revisions are kept.
  if (!evidenceSubjects.length) return evidenceRevisions
  const documents = await Promise.all(
    evidenceSubjects.map(({ documentId }) => ifFound(memory.read(documentId))),
  )
  // A subject that is no longer found adds no revision, because flatMap drops the empty list.
  return documents.flatMap((document) => document?.revision ?? [])
}

/**
 * Leaves the outcome undefined when every target has a judgment that reached a conclusion and
 * rests on documents still at the revisions it read. 'source-changed' is assigned outright and so
 * outranks 'insufficient-evidence', which is set only where no outcome exists yet. With targets a
 * and b, where a has no judgment and b has since been edited, the outcome goes from
 * 'insufficient-evidence' to 'source-changed', with 0 of 2 checked.
 */
async function assess(
  memory: MemoryRepository,
  targetIds: string[],
  judgments: ReviewedJudgment[],
) {
  let outcome: DecisionRefresh['outcome'] | undefined
  let checkedTargets = 0
  const isAt = async (documentId: string, revision: string) =>
    (await ifFound(memory.read(documentId)))?.revision === revision
  for (const id of targetIds) {
    const judgment = judgments.find(({ targetDocumentId }) => targetDocumentId === id)
    if (!judgment) outcome ??= 'insufficient-evidence'
    else if (!(await isAt(id, judgment.targetRevision))) outcome = 'source-changed'
    else {
      // Counts a target whose own revision still matches, even if a document read alongside it has
      // changed and sets the outcome below.
      checkedTargets += 1
      for (const { documentId, revision } of judgment.readExpectations)
        if (!(await isAt(documentId, revision))) outcome = 'source-changed'
      // An unresolved judgment that still proposes operations counts as a result.
      const isUndecided = judgment.judgment === 'unresolved' && !judgment.operations.length
      if (judgment.judgment === 'no-evidence' || isUndecided) outcome ??= 'insufficient-evidence'
    }
  }
  return { outcome, checkedTargets, totalTargets: targetIds.length }
}
