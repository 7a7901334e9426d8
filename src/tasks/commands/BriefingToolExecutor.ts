/*
 * Runs the two briefing tools for the model. A read needs no words of the user and falls back to
 * the current day, while a refresh needs an instruction in the run and then the checker's consent
 * before the routine starts. Both take the current day from the first of the target dates and fail
 * if there is none.
 */
import type { ActiveConversationRuns } from '../../conversations/runs/ActiveConversationRuns.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { BriefingToolArguments, type BriefingToolName } from '../../shared/records/productTools.ts'
import { readInstruction } from './readInstruction.ts'
import type { TaskAuthorizationChecker } from './TaskAuthorizationChecker.ts'

interface Needs {
  /** The days that have a briefing, the current one first. */
  targetDates(): string[] | Promise<string[]>
  /** The briefing of a day. */
  readBriefing(localDate: string): Promise<unknown>
  /** Starts the routine that prepares a new one. */
  refresh(): Promise<unknown>
  checker: Pick<TaskAuthorizationChecker, 'authorize'>
  activeRuns: Pick<ActiveConversationRuns, 'find' | 'statements'>
}

/** Lets the model read the briefing, and have a new one prepared when the user asks for it. */
export class BriefingToolExecutor {
  readonly names = Object.keys(BriefingToolArguments) as BriefingToolName[]
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async execute(name: string, input: Record<string, unknown>, { runId }: { runId: string }) {
    if (name === 'briefing_refresh') {
      // The result isn't used: parsing only makes bad input fail before anything else happens.
      BriefingToolArguments.briefing_refresh.parse(input)
      return this.#refresh(runId)
    }
    const { localDate } = BriefingToolArguments.briefing_read.parse(input)
    // Fetched even if the input names a day, so without any target date every read fails.
    const current = await this.#currentDate()
    return this.#needs.readBriefing(localDate ?? current)
  }

  async #refresh(runId: string) {
    // The function refresh is taken off its object and called without it, so an implementation
    // must not rely on this.
    const { activeRuns, checker, refresh } = this.#needs
    const said = readInstruction(activeRuns, runId)
    if (!said) {
      const message = 'Refreshing the briefing requires a direct request in the current message.'
      throw new ProductError('policy-blocked', message)
    }
    const localDate = await this.#currentDate()
    const { allowed } = await checker.authorize(
      {
        statements: said.statements,
        operation: 'refresh-briefing',
        proposedChange: { routineId: 'daily-briefing' },
        localDate,
      },
      said.run.profile,
    )
    // A refusal comes back as a verdict, not as an exception, so it has to be turned into an error
    // here.
    if (allowed) return refresh()
    const message = 'The current message did not request a briefing refresh.'
    throw new ProductError('policy-blocked', message)
  }

  async #currentDate() {
    const [current] = await this.#needs.targetDates()
    if (current) return current
    throw new ProductError('runtime-unavailable', 'The current briefing date is unavailable.')
  }
}
