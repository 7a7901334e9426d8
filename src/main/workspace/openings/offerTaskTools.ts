/*
 * Registers the task tools and follows up on what they answer. An answer with an action receipt
 * credits the tasks it created to the assistant and announces the change; one without a receipt
 * has no such effects. Either way the run gets the answer as the executor gave it. The checker
 * made here also serves the briefing tools.
 */
import { asMap } from '../../../shared/asMap.ts'
import { MemoryTaskPromotions } from '../../../tasks/commands/promotions/MemoryTaskPromotions.ts'
import { TaskAuthorizationChecker } from '../../../tasks/commands/TaskAuthorizationChecker.ts'
import { TaskToolExecutor } from '../../../tasks/commands/TaskToolExecutor.ts'
import type { TaskSuggestions } from '../../../tasks/suggestions/TaskSuggestions.ts'
import type { TaskService } from '../../../tasks/TaskService.ts'
import { announceTaskChange, suggestionsChanged } from '../announceTaskChange.ts'
import { creditCapturedTasks } from '../creditCapturedTasks.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

interface Services {
  tasks: TaskService
  suggestions: TaskSuggestions
}

/** Lets conversations read and change the tasks. */
export function offerTaskTools(opening: WorkspaceOpening, { tasks, suggestions }: Services) {
  const { memory, desktop, runtime, conversations } = opening.application
  const { clock } = desktop
  const executor = new TaskToolExecutor({
    tasks,
    promotions: new MemoryTaskPromotions({ memory, tasks, suggestions, clock }),
    checker: createTaskChecker(opening),
    activeRuns: conversations.activeRuns,
    clock,
  })
  const remove = runtime.tools.add({
    names: executor.names,
    async execute(name, input, context) {
      const answer = await executor.execute(name, input, context)
      const receipt = asMap(asMap(answer)?.actionReceipt)
      if (receipt) {
        creditCapturedTasks(opening, extractCreatedTaskIds(name, answer), 'assistant')
        const { providerOperationId: changed } = receipt
        // A receipt that names no operation as a string is announced as a change of the
        // suggestions in general.
        announceTaskChange(opening, typeof changed === 'string' ? changed : suggestionsChanged)
      }
      return answer
    },
  })
  opening.onEnd(remove)
}

/** Compares what a run wants to change with the user's own words. */
export function createTaskChecker({ folder, manifest, application }: WorkspaceOpening) {
  const { registry } = application.runtime
  const { workspaceId } = manifest
  return new TaskAuthorizationChecker({ registry, workspaceId, workspacePath: folder })
}

/** The ids of the tasks that a tool has made, by what it answers. */
function extractCreatedTaskIds(name: string, answer: unknown): string[] {
  // The answer is of unknown type, so each level is checked on the way down, and a shape that
  // doesn't fit ends as an empty list.
  const result = asMap(asMap(answer)?.result)
  if (name === 'obligation_create') return idsOf([result?.obligation])
  // The pattern is open at its end, so `obligation_accept_memory` matches with or without a
  // suffix.
  if (!/^obligation_(?:promote_from|accept)_memory/.test(name)) return []
  const items = Array.isArray(result?.items) ? result.items : []
  // Items with another outcome are left out: of one 'created' and one other, only the first is
  // credited.
  return idsOf(items.filter((item) => asMap(item)?.outcome === 'created'))
}

/**
 * Entries without a string id are dropped, also the undefined one of a missing `obligation`.
 */
function idsOf(tasks: unknown[]) {
  return tasks.map((task) => asMap(task)?.obligationId).filter((id) => typeof id === 'string')
}
