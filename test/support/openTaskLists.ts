/*
 * Wires the document repository, candidate store, days and suggestions around one `TaskService`,
 * on top of what `openMemory` gives. The clock and the participant index are made once and shared
 * by each set of these objects, while the rest is built anew on each call of `openAgain`.
 */
import { DailyParticipantIndex } from '../../src/tasks/DailyParticipantIndex.ts'
import { TaskDocumentRepository } from '../../src/tasks/documents/TaskDocumentRepository.ts'
import { TaskDays } from '../../src/tasks/lists/TaskDays.ts'
import { TaskCandidateStore } from '../../src/tasks/suggestions/TaskCandidateStore.ts'
import { TaskSuggestions } from '../../src/tasks/suggestions/TaskSuggestions.ts'
import { TaskService } from '../../src/tasks/TaskService.ts'
import { openMemory } from './openMemory.ts'
import { TestClock } from './TestClock.ts'

/** The tasks of a new workspace. It is Wednesday, May 1, 2030, ten o'clock in Berlin. */
export async function openTaskLists(documents: Record<string, string> = {}) {
  const opened = await openMemory(documents)
  const clock = new TestClock()
  const participants = new DailyParticipantIndex()
  /** As after a new start of the application. */
  const openAgain = (memory = opened.memory) => {
    const documents = new TaskDocumentRepository(memory)
    const candidates = new TaskCandidateStore(opened.root)
    const days = new TaskDays({ timezone: 'Europe/Berlin', clock, participants })
    const tasks = new TaskService({ workspace: opened.root, documents, candidates, days })
    const suggestions = new TaskSuggestions({ documents, candidates, days, tasks })
    return { documents, candidates, days, tasks, suggestions }
  }
  // `openTasksAgain` leaves the first set as it is and answers a second one, so a test must go on
  // with the objects it gets back.
  return { ...opened, clock, participants, ...openAgain(), openTasksAgain: openAgain }
}
