import { BriefingToolExecutor } from '../../../tasks/commands/BriefingToolExecutor.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { createTaskChecker } from './offerTaskTools.ts'

interface Briefings {
  /** The current date comes first. */
  targetDates(): string[] | Promise<string[]>
  get(localDate: string): Promise<unknown>
}

/** Lets conversations read the briefing, and prepare a new one when the user asks for it. */
export function offerBriefingTools(opening: WorkspaceOpening, briefings: Briefings) {
  const { runtime, conversations } = opening.application
  const executor = new BriefingToolExecutor({
    targetDates: () => briefings.targetDates(),
    readBriefing: (localDate) => briefings.get(localDate),
    refresh: () => opening.require('routines').scheduler.runNow('daily-briefing'),
    checker: createTaskChecker(opening),
    activeRuns: conversations.activeRuns,
  })
  opening.onEnd(runtime.tools.add(executor))
}
