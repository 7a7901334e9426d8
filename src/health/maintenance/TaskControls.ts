import type { ObligationPatch } from '../../shared/records/tasks.ts'

/** What the tasks let others change of them. Each fails unless the task is at the revision. */
export interface TaskControls {
  update(taskId: string, revision: string, patch: ObligationPatch): Promise<ChangedTask>
  dismiss(taskId: string, revision: string): Promise<ChangedTask>
  reopen(taskId: string, revision: string): Promise<ChangedTask>
}

interface ChangedTask {
  /** After the change. */
  revision: string
}
