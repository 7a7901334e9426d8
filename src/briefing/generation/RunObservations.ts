/*
 * Joins what a run has read live with what was restored under the same run id, so that callers see
 * one observation. Restored sources first go to the shared needs and are then held by run id;
 * reading puts them before the live ones.
 */
import type { BriefingSource } from '../../shared/records/briefing.ts'
import type { RunObservation } from '../evidence/ObservedReads.ts'

interface Needs {
  connectorObservation(runId: string): RunObservation
  restoreSources(sources: readonly BriefingSource[]): void
}

type Restored = Omit<RunObservation, 'context'>

const mostRuns = 100
const mostSources = 100
const longestContext = 96_000

/** What runs have got from connectors, together with what earlier runs of the same stage have. */
export class RunObservations {
  #needs: Needs
  #restored = new Map<string, Restored>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Lets all runs cite these texts. */
  restoreSources(sources: readonly BriefingSource[]) {
    this.#needs.restoreSources(sources)
  }

  restore(runId: string, observation: Restored) {
    this.restoreSources(observation.capturedSources)
    // A map iterates in insertion order, so the first key is the one that has been held longest.
    if (this.#restored.size >= mostRuns) {
      this.#restored.delete(this.#restored.keys().next().value!)
    }
    this.#restored.set(runId, observation)
  }

  read(runId: string): RunObservation {
    const live = this.#needs.connectorObservation(runId)
    const earlier = this.#restored.get(runId)
    if (!earlier) return live
    const context = [sourceText(earlier.capturedSources), live.context].filter(Boolean)
    // The two cuts work from opposite ends: the text keeps its beginning, where restored sources
    // stand, while the list keeps its last 100, so 60 restored and 70 live sources lose the first
    // 30 restored ones.
    return {
      context: context.join('\n\n').slice(0, longestContext),
      capturedSources: [...earlier.capturedSources, ...live.capturedSources].slice(-mostSources),
      calendarReadObserved: earlier.calendarReadObserved || live.calendarReadObserved,
      mailReadConnectorIds: [
        ...new Set([...earlier.mailReadConnectorIds, ...live.mailReadConnectorIds]),
      ],
    }
  }
}

export function sourceText(sources: readonly BriefingSource[]) {
  return sources.map(({ opaqueReference, text }) => `[${opaqueReference}]\n${text}`).join('\n\n')
}
