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

/** Until when a turn may work, by the clock of whoever limits it. */
export interface TimeLimit {
  /** In milliseconds since the epoch. */
  deadlineAt: number
  now(): Date
}

/** What the stages of one routine run have together. */
export interface StageBudget extends TimeLimit {
  retries: StageRetries
}

/** What a stage needs besides its own time, to save what it found. */
const marginMs = 2 * seconds

/** In milliseconds. What nobody limits, as when the user has asked for it, has no end. */
export function timeLeft(limit: Partial<TimeLimit> = {}) {
  const { deadlineAt = Number.POSITIVE_INFINITY } = limit
  return deadlineAt - (limit.now?.().getTime() ?? Date.now())
}

export function hasTimeForStage(
  limit: Partial<TimeLimit> | undefined,
  stage: keyof typeof AgentRunBudgets,
) {
  return hasTimeFor(limit, AgentRunBudgets[stage].timeoutMs)
}

export function hasTimeFor(limit: Partial<TimeLimit> | undefined, timeoutMs: number) {
  return timeLeft(limit) >= timeoutMs + marginMs
}

/** How long a stage may take that usually has so much time. */
export function remainingTime(budgetMs: number, limit?: Partial<TimeLimit>) {
  return Math.max(0, Math.min(budgetMs, timeLeft(limit)))
}

/** Before a step is tried again. Fails when that should rather happen in the next run. */
export async function claimRetryOrYield(
  budget?: Partial<TimeLimit> & Pick<StageBudget, 'retries'>,
  signal?: AbortSignal,
  plan?: AiPlan,
) {
  signal?.throwIfAborted()
  if (!budget) return
  if (timeLeft(budget) <= 0) {
    throw new RoutineStageError('budget-reached', 'Saved work will continue in a fresh dispatch.')
  }
  await budget.retries.claim(plan)
}
