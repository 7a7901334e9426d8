import type { RunEvent } from '../records/runs.ts'

export type EndOfRun = Extract<RunEvent, { type: 'completed' | 'failed' }>

/** The last event of a run. Each run has exactly one. */
export function isEndOfRun(event: RunEvent): event is EndOfRun {
  return event.type === 'completed' || event.type === 'failed'
}
