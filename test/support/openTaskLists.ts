import { randomUUID } from 'node:crypto'
import { sha256Hex } from '../../src/shared/node/sha256Hex.ts'
import type {
  NewObligation,
  ObligationCandidate,
  ObligationSource,
} from '../../src/shared/records/tasks.ts'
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
  return { ...opened, clock, participants, ...openAgain(), openTasksAgain: openAgain }
}

export function makeNewTask(fields: Partial<NewObligation> = {}): NewObligation {
  return {
    text: 'Book the train',
    scope: 'personal',
    direction: 'self_assigned',
    counterparty: null,
    project: null,
    due: null,
    scheduledFor: null,
    ...fields,
  }
}

/** A proposed task from a mail. Its source is the same whenever `said` is. */
export function makeCandidate(
  said: string,
  { source = {}, ...fields }: Partial<NewObligation> & { source?: Partial<ObligationSource> } = {},
): ObligationCandidate {
  const committedAt = '2030-04-30T09:00:00.000Z'
  return {
    schemaVersion: 1,
    candidateId: randomUUID(),
    draft: {
      ...makeNewTask({ text: said }),
      committedAt,
      sources: [makeSource(said, source)],
      ...fields,
    },
    confidence: 'high',
    reviewReasons: [],
    createdAt: committedAt,
  }
}

export function makeSource(said: string, fields: Partial<ObligationSource> = {}): ObligationSource {
  return {
    sourceId: randomUUID(),
    kind: 'email',
    occurredAt: '2030-04-30T09:00:00.000Z',
    quote: said,
    label: 'Re: Spring',
    fingerprint: sha256Hex(said),
    connectorId: 'gmail',
    providerId: null,
    providerItemId: 'thread-1',
    documentId: null,
    documentRevision: null,
    ...fields,
  }
}
