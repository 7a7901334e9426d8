import { groupEventsByRun } from '../../shared/conversations/groupEventsByRun.ts'
import { joinFragments } from '../../shared/conversations/joinFragments.ts'
import type { RunEvent } from '../../shared/records/runs.ts'

// They bound what one more event, or one more page, makes the store read and write.
export const maximumChunkRuns = 20
export const maximumChunkEvents = 20_000

/** What an endless run can do without: nothing that was said, done or left open. */
const dispensable = new Set<RunEvent['type']>(['token-usage', 'policy', 'tool'])

interface Chunk {
  runCount: number
  events: RunEvent[]
}

/** The events in chunks, of which none parts a run. */
export function cutIntoChunks(events: readonly RunEvent[]) {
  const chunks: Chunk[] = []
  for (const run of groupEventsByRun(events)) {
    const runEvents = boundRun(run.events)
    const last = chunks.at(-1)
    if (last && hasRoom(last.runCount + 1, last.events.length + runEvents.length)) {
      last.runCount++
      last.events.push(...runEvents)
    } else {
      chunks.push({ runCount: 1, events: runEvents })
    }
  }
  return chunks
}

export function hasRoom(runCount: number, eventCount: number) {
  return runCount <= maximumChunkRuns && eventCount <= maximumChunkEvents
}

function boundRun(events: RunEvent[]) {
  if (events.length <= maximumChunkEvents) return events
  const joined = joinFragments(events)
  let surplus = joined.length - maximumChunkEvents
  return joined.filter(({ type }) => !(dispensable.has(type) && surplus-- > 0))
}
