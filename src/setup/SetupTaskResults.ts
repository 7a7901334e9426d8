/*
 * Gathers up to five tasks for the first day: suggestions come first, then the user's own open
 * tasks of today. `read` asks for the week and the suggestions side by side, looks up the evidence
 * for its own tasks, and drops what has no quotation to show. Nothing is kept between calls.
 */
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import type { SetupTaskItem } from '../shared/records/setupJourney.ts'
import {
  isUndatedTask,
  type ObligationCandidate,
  type ObligationView,
  type WeekObligations,
} from '../shared/records/tasks.ts'
import type { TaskSuggestions } from '../tasks/suggestions/TaskSuggestions.ts'
import type { TaskService } from '../tasks/TaskService.ts'

interface Needs {
  tasks: Pick<TaskService, 'evidence' | 'week'>
  suggestions: Pick<TaskSuggestions, 'reviewAll'>
}

const mostItems = 5

/** The tasks of the first day, each with the words that it comes from. */
export class SetupTaskResults {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async read(): Promise<SetupTaskItem[]> {
    const { tasks, suggestions } = this.#needs
    const [week, review] = await Promise.all([tasks.week(), suggestions.reviewAll(null, mostItems)])
    // Cut before the evidence is read, so at most five lookups run. With three suggestions and
    // four own tasks, all quoted, the last cut leaves the three suggestions and the first two own
    // tasks.
    const ofToday = todayEntriesOfWeek(week).slice(0, mostItems)
    const own = await Promise.all(ofToday.map((task) => this.#describe(task)))
    return [...review.items.map(describeSuggestion), ...own]
      .filter(({ sources }) => sources.some(({ quote }) => quote.trim() !== ''))
      .slice(0, mostItems)
  }

  async #describe({ obligationId: id, revision, text, sources }: ObligationView) {
    const [first] = sources
    return {
      reference: { kind: 'task' as const, id, revision },
      text,
      sources: first ? [await this.#needs.tasks.evidence(id, first.sourceId)] : [],
    }
  }
}

/** What the user sees on the week's page under today. */
function todayEntriesOfWeek({ open, localDate, weekStart }: WeekObligations) {
  return open.filter((task) => {
    const { due, scheduledFor } = task
    // A due date counts before a planned one here, and the other way round below: a task due
    // Friday but planned for today is listed today. With neither date, today stands in, which is
    // not overdue.
    const isOverdue = (due?.date ?? scheduledFor ?? localDate) < localDate
    return (
      isUndatedTask(task) || isOverdue || (scheduledFor ?? due?.date ?? weekStart) === localDate
    )
  })
}

function describeSuggestion(candidate: ObligationCandidate): SetupTaskItem {
  const { candidateId: id, draft } = candidate
  // The hash covers the whole candidate, so a change to its content gives another revision.
  const revision = sha256Hex(JSON.stringify(candidate))
  return {
    reference: { kind: 'suggestion', id, revision },
    text: draft.text,
    sources: draft.sources,
  }
}
