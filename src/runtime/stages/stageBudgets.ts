import { RoutineStageError } from '../RoutineStageError.ts'
import type { AiPlan } from './RetryAllowance.ts'

const seconds = 1000

/** How long a stage of each kind may take, and how many turns its model has. */
export const AgentRunBudgets = {
  discovery: { timeoutMs: 60 * seconds, maxTurns: 6 },
  read: { timeoutMs: 120 * seconds, maxTurns: 32 },
  capture: { timeoutMs: 300 * seconds, maxTurns: 16 },
  health: { timeoutMs: 240 * seconds, maxTurns: 12 },
  review: { timeoutMs: 300 * seconds, maxTurns: 32 },
  classification: { timeoutMs: 180 * seconds, maxTurns: 32 },
  repair: { timeoutMs: 90 * seconds, maxTurns: 4 },
}

/** Allows each retry, or fails; supervised work asks the books of its recovery first. */
export interface StageRetries {
  claim(plan?: AiPlan): void | Promise<void>
}

/** What the stages of one routine run have together. */
export interface StageBudget {
  /** In milliseconds since the epoch. */
  deadlineAt: number
  retries: StageRetries
}

/** What a stage needs besides its own time, to save what it found. */
const marginMs = 2 * seconds

export function hasTimeForStage(
  budget: Pick<StageBudget, 'deadlineAt'> | undefined,
  stage: keyof typeof AgentRunBudgets,
) {
  if (!budget) return true
  return budget.deadlineAt - Date.now() >= AgentRunBudgets[stage].timeoutMs + marginMs
}

export function remainingTime(budgetMs: number, deadlineAt = Number.POSITIVE_INFINITY) {
  return Math.max(0, Math.min(budgetMs, deadlineAt - Date.now()))
}

/** Before a step is tried again. Fails when that should rather happen in the next run. */
export async function claimRetryOrYield(budget?: StageBudget, signal?: AbortSignal, plan?: AiPlan) {
  signal?.throwIfAborted()
  if (!budget) return
  if (budget.deadlineAt <= Date.now()) {
    throw new RoutineStageError('budget-reached', 'Saved work will continue in a fresh dispatch.')
  }
  await budget.retries.claim(plan)
}
