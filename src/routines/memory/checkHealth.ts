/*
 * Runs one turn of the memory's health check and leaves its result in the run as a receipt. A
 * finished receipt from before is used again; otherwise the maintenance gets its limits and a
 * journal, and its numbers are added to those of earlier turns. The receipt is saved before it is
 * decided whether the run is queued for another turn or goes on with its next step, which
 * `undefined` stands for. That decision needs both the sums in `result` and the work of this turn
 * alone in `latest`.
 */
import type { HealthMaintenanceResult } from '../../shared/records/memoryHealth.ts'
import type { StepReceipt } from '../../shared/records/routineProgress.ts'
import type { OngoingRun } from '../executor/OngoingRun.ts'
import type { TurnEnd } from '../executor/TurnEnd.ts'
import { healthReceipt, withEarlierTurns } from './healthReceipt.ts'
import type {
  MaintenanceRequest,
  MaintenanceTotals,
  MemoryMaintenance,
} from './MemoryMaintenance.ts'

const title = 'Memory Health checkpoint'
const resolution = 'Memory Health resolution'

/**
 * The first step of all memory routines: repairs what is certain, and lets the AI judge the rest.
 * Answers an end when that has to go on in a later turn.
 */
export async function checkHealth(
  ongoing: OngoingRun,
  maintenance: MemoryMaintenance,
): Promise<TurnEnd | undefined> {
  const { run, works, definitions, retriedStep } = ongoing
  if (run.maintenanceRefresh) return undefined
  const stepId = stepOf(ongoing)
  const earlier = run.stepReceipts.find((receipt) => receipt.stepId === stepId)
  // An earlier receipt with anything left open is not even offered for reuse; the check then runs
  // again under the same step.
  const reusable = earlier && isFinished(earlier) && (await works.reusableStep(run, earlier))
  if (reusable) {
    ongoing.add(reusable)
    return undefined
  }
  // A retry of another step, such as one review, needs no new check. This comes after the reuse,
  // so that a finished check is still added to the run.
  if (retriedStep && retriedStep !== stepId) return undefined

  ongoing.report({
    phase: 'health',
    completed: 0,
    total: definitions.length + 1,
    currentStep: title,
    message: 'Inspecting current memory before routine judgment.',
  })
  const startedAt = ongoing.now().toISOString()
  // The new receipt takes its place, and what is not proved would be undone.
  const priorProof = earlier && (await works.archiveCheckpoint(run, earlier))
  // The last receipt already holds the sums of all turns before it, so adding this one is enough.
  const counts = earlier?.counts ?? {}
  const latest = await maintenance.maintain({
    ...requestFor(ongoing),
    stages: works.journal(run, run.routineIds[0], stepId).stages,
    // A pass tells only its own totals: 5 judged now after 12 before are shown as 17.
    onProgress: (totals) => reportTotals(ongoing, addTotals(totals, counts)),
  })
  const result = withEarlierTurns(latest, counts)
  const receipt = healthReceipt(result, {
    stepId,
    title,
    startedAt,
    completedAt: ongoing.now().toISOString(),
    routineId: run.routineIds[0]!,
    providerId: (result.effectiveAdjudicationProfile ?? ongoing.profile).providerId,
  })
  // Added and saved before an end is answered, because the next turn takes its earlier counts and
  // proof from this receipt.
  ongoing.add({ ...receipt, ...(priorProof && { priorProof }) })
  noteOutcome(ongoing, result)
  await ongoing.save()
  // Asked before `goesOn`, so a paused pass is queued again even when it got nothing done.
  if (result.deferred) return { state: 'queued', message: 'Paused.' }
  return goesOn(ongoing, result, latest) ? nextTurn(ongoing, result) : undefined
}

/** A retry of the tidy tells of it under the tidy's own name, which also settles a notice of the whole run. */
function stepOf(ongoing: OngoingRun) {
  // A retry that names no step counts as one of the tidy.
  const { run, retriedStep = 'memory-tidy-daily' } = ongoing
  const retriesTidy = run.retry && isTidy(ongoing) && retriedStep === 'memory-tidy-daily'
  return retriesTidy ? retriedStep : 'maintenance-checkpoint'
}

/**
 * Flags are kept as 0 or 1 and a missing count reads as closed. A completed receipt with 3
 * `remainingCandidates` is therefore not finished.
 */
function isFinished({ outcome, counts, failedTargetIds }: StepReceipt) {
  const isOpen = ['remainingCandidates', 'moreRepairs', 'yielded', 'deferred'].some(
    (name) => counts[name],
  )
  return outcome === 'completed' && !isOpen && !failedTargetIds.length
}

function requestFor(ongoing: OngoingRun): Omit<MaintenanceRequest, 'stages' | 'onProgress'> {
  const { run, turn, definitions, retries, profile } = ongoing
  const { admittedProfile, signal } = turn
  const { supervision, targetIds = [] } = run.retry ?? {}
  // Beside the user a pass gets one repair and one judgment, even in a retry with many targets.
  // Otherwise 2 targets give a limit of 2, and without targets the tidy may judge 48 and the other
  // routines 12.
  const limits = ongoing.isBesideUser
    ? { repairLimit: 1, candidateLimit: 1 }
    : { candidateLimit: targetIds.length || (isTidy(ongoing) ? 48 : 12) }
  return {
    reuseWithinHours: 6,
    ...limits,
    ...(targetIds.length > 0 && { candidateFingerprints: targetIds, skipRepairs: true }),
    deadlineAt: ongoing.deadlineOf(...definitions),
    now: () => ongoing.now(),
    retries,
    signal,
    ...(supervision && { recoveryStrategy: supervision.strategy }),
    yieldRequested: () => ongoing.yieldRequested(),
    ...(isTidy(ongoing) && { runProfile: profile }),
    ...(admittedProfile && { admittedProfile }),
  }
}

/**
 * Asks what the run is made of, not which step is retried, so it also holds when the tidy shares
 * its run with a review.
 */
function isTidy({ run }: OngoingRun) {
  return run.routineIds.includes('memory-tidy-daily')
}

function addTotals(totals: MaintenanceTotals, earlier: StepReceipt['counts']): MaintenanceTotals {
  const { adjudicated = 0, repaired = 0, judgedHarmless = 0 } = earlier
  return {
    adjudicated: totals.adjudicated + adjudicated,
    repaired: totals.repaired + repaired,
    judgedHarmless: totals.judgedHarmless + judgedHarmless,
  }
}

/**
 * The scope is named after the occurrence and not the turn, which fits totals that go on growing
 * over the turns.
 */
function reportTotals(ongoing: OngoingRun, totals: MaintenanceTotals) {
  const { adjudicated, repaired, judgedHarmless } = totals
  ongoing.report({
    phase: 'reviewing',
    completed: adjudicated,
    total: 0,
    currentStep: resolution,
    message: `${adjudicated.toLocaleString()} reviewed · ${repaired.toLocaleString()} repaired · ${judgedHarmless.toLocaleString()} harmless findings cleared`,
    work: {
      unit: 'results',
      completed: adjudicated,
      total: null,
      scopeRevision: `${ongoing.run.occurrenceId}-health`,
      healthResolution: totals,
    },
  })
}

function noteOutcome(ongoing: OngoingRun, result: HealthMaintenanceResult) {
  const { repairFailed, adjudicationFailed, highImpactRepaired, adjudicated } = result
  // A failure outweighs a repair of high impact. Failed repairs are summed over the turns, so one
  // in the first turn still marks the run after a second turn without any.
  if (repairFailed || adjudicationFailed) ongoing.change({ attention: 'partial' })
  else if (highImpactRepaired) ongoing.change({ attention: 'repair' })
  if (!adjudicated || !isTidy(ongoing)) return
  ongoing.change({
    effectiveProfile: result.effectiveAdjudicationProfile ?? ongoing.profile,
    fallbackReason: result.adjudicationFallbackReason,
  })
}

/** Whether another turn would get further. `latest` is what this turn alone has done. */
function goesOn(
  ongoing: OngoingRun,
  result: HealthMaintenanceResult,
  latest: HealthMaintenanceResult,
) {
  // Measured on this turn alone: the sums stay above zero once anything was done, and a run that
  // is stuck would be queued again and again.
  const hasProgressed = latest.adjudicated > 0 || latest.repaired > 0 || result.yielded === true
  // A blocked repair in any turn ends the going on, since `withEarlierTurns` carries it along. A
  // repair that merely failed does not.
  return (
    ongoing.policy.memoryMaintenance.mode === 'autonomous' &&
    !result.repairBlocked &&
    !result.adjudicationFailed &&
    hasProgressed &&
    hasWorkLeft(ongoing, result)
  )
}

function hasWorkLeft(ongoing: OngoingRun, result: HealthMaintenanceResult) {
  const { remainingCandidates, moreRepairs, yielded = false } = result
  const targetIds = ongoing.run.retry?.targetIds
  // Away from the user the limit covers all targets at once, so only a pass beside the user is
  // followed by another. With targets a and b and only a completed, b brings the next turn.
  if (targetIds?.length) {
    const done = result.completedAdjudicationFingerprints ?? []
    return ongoing.isBesideUser && targetIds.some((id) => !done.includes(id))
  }
  if (isTidy(ongoing)) return remainingCandidates > 0 || moreRepairs === true || yielded
  // Ahead of the reviews alone, remaining candidates don't hold up the run; only a pass that
  // yielded beside the user does.
  return ongoing.isBesideUser && yielded
}

function nextTurn({ run }: OngoingRun, result: HealthMaintenanceResult): TurnEnd {
  const { remainingCandidates: remaining, adjudicated } = result
  const { continuation } = run
  // A review that has begun goes on after this, with its own continuation.
  const isReviewing = continuation?.counts.reviewContinuation === 1
  // Counts the queued turns from 1. It is answered only when no review has its own continuation.
  const batch = (continuation?.batch ?? 0) + 1
  // With 12 judged in all turns and 30 left, the run stands at 12 of 42.
  return {
    state: 'queued',
    message: remaining
      ? `${remaining.toLocaleString()} memory groups remain; continuing automatically.`
      : 'Memory cleanup is continuing automatically.',
    reached: { completed: adjudicated, total: adjudicated + remaining, currentStep: resolution },
    ...(!isReviewing && {
      continuation: { targetIds: [], counts: { healthResolution: 1 }, batch },
    }),
  }
}
