import { DailyParticipantIndex } from '../../../tasks/DailyParticipantIndex.ts'
import { TaskDocumentRepository } from '../../../tasks/documents/TaskDocumentRepository.ts'
import { TaskDays } from '../../../tasks/lists/TaskDays.ts'
import { LegacyTaskScan } from '../../../tasks/suggestions/LegacyTaskScan.ts'
import { TaskCandidateStore } from '../../../tasks/suggestions/TaskCandidateStore.ts'
import { TaskSuggestions } from '../../../tasks/suggestions/TaskSuggestions.ts'
import { TaskService } from '../../../tasks/TaskService.ts'
import { inBackground } from '../../inBackground.ts'
import { announceTaskChange, suggestionsChanged } from '../announceTaskChange.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'
import { offerTaskTools } from './offerTaskTools.ts'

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
  const { folder: workspace, application, signal } = opening
  const { memory, desktop } = application
  const { timezones } = opening.require('memory')
  const documents = new TaskDocumentRepository(memory)
  const candidates = new TaskCandidateStore(workspace)
  const participants = new DailyParticipantIndex()
  const { clock } = desktop
  const days = new TaskDays({ timezone: () => timezones.current(), clock, participants })
  const tasks = new TaskService({ workspace, documents, candidates, days })
  const suggestions = new TaskSuggestions({ documents, candidates, days, tasks })
  const legacy = new LegacyTaskScan({ workspace, memory, suggestions, clock, signal })
  // After years of use, reading all tasks for the first time takes a while.
  inBackground(documents.list(), 'storage.failed')
  const scan = suggestLegacyTasks(opening, legacy)
  inBackground(scan, 'maintenance.failed')
  opening.onEnd(() => scan.catch(() => {}))
  offerTaskTools(opening, { tasks, suggestions })
  return { service: tasks, suggestions, participants }
}

async function suggestLegacyTasks(opening: WorkspaceOpening, legacy: LegacyTaskScan) {
  try {
    if (await legacy.scanOnce()) announceTaskChange(opening, suggestionsChanged)
  } catch (failure) {
    // The next opening begins anew.
    if (!opening.signal.aborted) throw failure
  }
}
