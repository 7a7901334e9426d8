import { RoutineStageError } from '../../runtime/RoutineStageError.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { RunEvent } from '../../shared/records/runs.ts'

export interface ReviewAnswer {
  text: string
  /** The structured answer, if there is one. */
  value: unknown
  /** The AI has looked further, or wanted to: its answer rests on more than it was given. */
  hasLookedFurther: boolean
  /** The AI was kept from something that it wanted to read. */
  isBlocked: boolean
  profile?: { effective: RunProfile; fallbackReason: string | null }
}

const memoryReads = /^(?:mcp__.+__)?memory_(?:read|show|search|related)$/
const mailReads = /^(?:mcp__.+__)?connector_|^mcp__claude_ai_(?:Gmail|Microsoft_365)__/
const mostFailures = 3

/** What the events of one review run say together. */
export class ReviewEvents {
  isComplete = false
  #answer: ReviewAnswer = { text: '', value: undefined, hasLookedFurther: false, isBlocked: false }
  #mayReadMail: boolean
  #lastRead = Number.NEGATIVE_INFINITY
  /** Of tools, one after another. */
  #failures = 0
  #blocked = new Set<string>()

  constructor(mayReadMail: boolean) {
    this.#mayReadMail = mayReadMail
  }

  current() {
    return { ...this.#answer }
  }

  /** How much longer the run may look for evidence, once it has found some. */
  researchTimeLeft(longestMs: number) {
    return Math.max(0, this.#lastRead + longestMs - performance.now())
  }

  add(event: RunEvent) {
    switch (event.type) {
      case 'tool':
        this.#addTool(event)
        return
      case 'policy':
        this.#addPolicy(event)
        return
      case 'assistant':
        if (!event.partial) this.#answer.text += `${event.text}\n`
        return
      case 'structured-output':
        this.#answer.value = event.value
        return
      case 'run-profile': {
        const { effective, fallbackReason } = event
        this.#answer.profile = { effective, fallbackReason }
        return
      }
      case 'completed':
        this.isComplete = true
        return
      case 'failed': {
        const { code, message, retryNotBefore } = event
        const { value, text } = this.#answer
        this.isComplete = code === 'structured-output-missing' && Boolean(value ?? text.trim())
        if (!this.isComplete) throw new RoutineStageError(code, message, { retryNotBefore })
      }
    }
  }

  #addTool({ toolName, phase, evidenceRole }: Extract<RunEvent, { type: 'tool' }>) {
    if (evidenceRole === 'control') return
    const isRead = memoryReads.test(toolName) || (this.#mayReadMail && mailReads.test(toolName))
    this.#answer.hasLookedFurther = true
    // Notes link each other by their titles, and a look for one that isn't there harms nobody.
    if (phase === 'failed' && !memoryReads.test(toolName)) this.#addFailure('provider')
    if (phase !== 'completed') return
    this.#failures = 0
    if (isRead) this.#lastRead = performance.now()
  }

  #addPolicy({ decision, rule, toolCallId }: Extract<RunEvent, { type: 'policy' }>) {
    // The time for research is over: nothing is wrong with that.
    if (decision === 'allowed' || rule === 'routine-review-finalization') return
    if (rule === 'routine-read-budget-reached') {
      const message = 'The connector-read budget was reached before every target could be reviewed.'
      throw new RoutineStageError('budget-reached', message)
    }
    this.#answer.isBlocked = true
    this.#answer.hasLookedFurther = true
    if (this.#blocked.has(toolCallId)) return
    this.#blocked.add(toolCallId)
    this.#addFailure('policy-blocked')
  }

  #addFailure(code: 'provider' | 'policy-blocked') {
    this.#failures += 1
    if (this.#failures < mostFailures) return
    const message =
      'Repeated tool failures stopped this review. Completed judgments were saved; unfinished targets still need review.'
    throw new RoutineStageError(code, message)
  }
}
