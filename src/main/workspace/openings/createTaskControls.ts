import type { TaskControls } from '../../../health/maintenance/TaskControls.ts'
import type { TaskService } from '../../../tasks/TaskService.ts'
import { announceTaskChange } from '../announceTaskChange.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** Lets memory health change tasks as the user has accepted it. */
export function createTaskControls(opening: WorkspaceOpening): TaskControls | undefined {
  const { tasks } = opening.services
  if (!tasks) return undefined
  const { service } = tasks
  const change = async (taskId: string, work: ReturnType<TaskService['update']>) => {
    try {
      const { obligation } = await work
      return { revision: obligation.revision }
    } finally {
      // Also after a failure: the task may have changed all the same.
      announceTaskChange(opening, taskId)
    }
  }
  return {
    update: (taskId, revision, patch) => change(taskId, service.update(taskId, revision, patch)),
    dismiss: (taskId, revision) => change(taskId, service.dismiss(taskId, revision)),
    reopen: (taskId, revision) => change(taskId, service.reopen(taskId, revision)),
  }
}
