import { memoizeEvidenceResolver } from '../routines/memoizeEvidenceResolver.ts'
import { runRoutineStage } from '../runtime/stages/runRoutineStage.ts'
import { AgentRunBudgets, remainingTime } from '../runtime/stages/stageBudgets.ts'
import type { BriefingEvidence } from '../shared/records/briefing.ts'
import type { SystemClock } from '../shared/SystemClock.ts'
import type {
  BriefingEvidenceBundle,
  BriefingEvidenceCollector,
} from './evidence/BriefingEvidenceCollector.ts'
import type { BriefingAttempt, GenerationRequest } from './generation/Generation.ts'

interface Needs {
  evidence: BriefingEvidenceCollector
  clock: Pick<SystemClock, 'now'>
}

interface EvidenceRequest
  extends Pick<GenerationRequest, 'signal' | 'execution' | 'rebuild' | 'attempt'> {
  localDate: string
  timezone: string
}

export interface Gathered {
  bundle: BriefingEvidenceBundle
  /** The item in its source's own words; null when nothing proves it. */
  resolve(item: BriefingEvidence): Promise<BriefingEvidence | null>
  signal: AbortSignal
  at: number
}

const usableMs = 900_000

/** What is known of a date before any AI looks at it, gathered once for each attempt at its briefing. */
export class GatheredEvidence {
  #needs: Needs
  /** Of the last attempt alone: whoever gathers anew takes the proofs of what was there before. */
  #last = new WeakMap<BriefingAttempt, Gathered>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async gather(request: EvidenceRequest): Promise<Gathered> {
    const { localDate, timezone, signal, execution, attempt } = request
    const { evidence, clock } = this.#needs
    const known = attempt && this.#last.get(attempt)
    if (known && this.#isUsable(known, request)) return known
    this.#last = new WeakMap()
    const about = { profile: 'strategic', accountScope: 'all-authorized' } as const
    const bundle = await runRoutineStage({
      stage: 'read',
      signal,
      timeoutMs: remainingTime(AgentRunBudgets.read.timeoutMs, execution),
      work: (stop) => evidence.collect({ localDate, timezone, ...about }, stop),
    })
    const resolve = memoizeEvidenceResolver(evidence, signal)
    const gathered = { bundle, resolve, signal, at: clock.now().getTime() }
    if (attempt) this.#last = new WeakMap([[attempt, gathered]])
    return gathered
  }

  #isUsable({ bundle, signal, at }: Gathered, request: EvidenceRequest) {
    return (
      !request.rebuild &&
      signal === request.signal &&
      bundle.localDate === request.localDate &&
      bundle.timezone === request.timezone &&
      this.#needs.clock.now().getTime() - at < usableMs
    )
  }
}
