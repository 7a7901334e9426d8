import type { RunHandle } from '../../runtime/ProviderRuntime.ts'
import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import { extractLastJsonObject } from '../../shared/extractLastJsonObject.ts'
import { ResearchWindowRefusal } from '../../shared/records/briefing.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { RunEvent } from '../../shared/records/runs.ts'

interface Following {
  profile: RunProfile
  /** A run that begins more tool calls is stopped. */
  mostToolCalls: number
  /** Its answer is worth nothing when a read was refused, since that source rests. */
  needsAllReads: boolean
  /** After each read and each finished text, with the end of all that the model has said. */
  onProgress(text: string): Promise<void>
  /** The time for research is over; the model answers with what it has. */
  onResearchEnd(): void
}

export interface RunOutcome {
  answer: unknown
  effectiveProfile: RunProfile
  failure?: RoutineStageError
}

const longestText = 24_000
const readDeferred = 'routine-read-budget-reached'

/** Follows a run to its end. How it has failed is part of the outcome: what it has read still counts. */
export async function followRun(run: RunHandle, following: Following): Promise<RunOutcome> {
  const { mostToolCalls, needsAllReads, onProgress, onResearchEnd } = following
  const texts: string[] = []
  const toolCalls = new Set<string>()
  let effectiveProfile = following.profile
  let structured: unknown
  let failure: RoutineStageError | undefined
  let isCompleted = false
  let isDeferred = false
  for await (const event of run.events) {
    if (event.type === 'tool' && event.phase === 'started') toolCalls.add(event.toolCallId)
    if (toolCalls.size > mostToolCalls) throw tooManyToolCalls()
    if (event.type === 'structured-output') structured = event.value
    if (isBlocked(event, ResearchWindowRefusal.rule)) onResearchEnd()
    isDeferred ||= needsAllReads && isBlocked(event, readDeferred)
    if (event.type === 'run-profile') effectiveProfile = event.effective
    if (event.type === 'failed') failure = failureOf(event)
    isCompleted ||= event.type === 'completed'
    const isText = event.type === 'assistant' && !event.partial
    if (isText) texts.push(event.text)
    if (isText || event.type === 'receipt') await onProgress(texts.join('\n\n').slice(-longestText))
  }
  const answer = structured ?? extractLastJsonObject(texts)
  if (isDeferred) failure = deferredRead()
  else if (!failure && !isCompleted) {
    failure = new RoutineStageError('provider', 'The briefing stage ended before completion.')
  } else if (answer !== undefined && failure?.failureCode === 'structured-output-missing') {
    failure = undefined
  }
  return { answer, effectiveProfile, ...(failure && { failure }) }
}

function isBlocked(event: RunEvent, rule: string) {
  return event.type === 'policy' && event.decision === 'blocked' && event.rule === rule
}

function failureOf({ code, message, retryNotBefore }: Extract<RunEvent, { type: 'failed' }>) {
  return new RoutineStageError(code, message, retryNotBefore ? { retryNotBefore } : {})
}

function tooManyToolCalls() {
  const message =
    'The briefing stage reached its tool-call limit. Captured work was kept for continuation.'
  return new RoutineStageError('budget-reached', message)
}

function deferredRead() {
  const message =
    'A required source read was deferred by the briefing budget or connector cooldown. Captured work was kept for continuation.'
  return new RoutineStageError('budget-reached', message)
}
