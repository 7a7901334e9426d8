import { DailyParticipantIndex } from '../../../tasks/DailyParticipantIndex.ts'
import { TaskDocumentRepository } from '../../../tasks/documents/TaskDocumentRepository.ts'
import { TaskDays } from '../../../tasks/lists/TaskDays.ts'
import { TaskCandidateStore } from '../../../tasks/suggestions/TaskCandidateStore.ts'
import { TaskSuggestions } from '../../../tasks/suggestions/TaskSuggestions.ts'
import { TaskService } from '../../../tasks/TaskService.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

export interface WorkspaceTasks {
  /** Today, the week, the ledger, the tasks of mail threads, and changes of single tasks. */
  service: TaskService
  /** Proposed tasks: the user's review, and the placement of new ones. */
  suggestions: TaskSuggestions
  /** Whom the user meets today: the lists ask, task capture tells. */
  participants: DailyParticipantIndex
}

/** The tasks that lie in the memory, before all that reads or makes tasks. */
export async function openTasks(opening: WorkspaceOpening): Promise<WorkspaceTasks> {
  const { folder: workspace, application } = opening
  const { memory, desktop } = application
  const { timezones } = opening.require('memory')
  const documents = new TaskDocumentRepository(memory)
  const candidates = new TaskCandidateStore(workspace)
  const participants = new DailyParticipantIndex()
  const { clock } = desktop
  const days = new TaskDays({ timezone: () => timezones.current(), clock, participants })
  const tasks = new TaskService({ workspace, documents, candidates, days })
  return {
    service: tasks,
    suggestions: new TaskSuggestions({ documents, candidates, days, tasks }),
    participants,
  }
}
