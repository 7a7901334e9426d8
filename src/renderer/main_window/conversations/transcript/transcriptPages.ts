import {
  type ConversationRunEvents,
  groupEventsByRun,
} from '../../../../shared/conversations/groupEventsByRun.ts'
import type { ConversationPage } from '../../../../shared/records/conversations.ts'

/** The loaded part of a conversation, run by run. */
export interface TranscriptPage extends Omit<ConversationPage, 'events'> {
  runs: ConversationRunEvents[]
}

export function toTranscriptPage({ events, ...page }: ConversationPage): TranscriptPage {
  return { ...page, runs: joinRuns(groupEventsByRun(events)) }
}

/**
 * Adds a page that was read above or below the loaded runs; those at the far end give way.
 * @param mostRuns How many stay loaded.
 */
export function mergeTranscriptPage(
  known: TranscriptPage,
  page: TranscriptPage,
  direction: 'older' | 'newer',
  mostRuns: number,
): TranscriptPage {
  // Another page has come in between, and something would be missing there.
  if (page.endRun < known.startRun || page.startRun > known.endRun) return known
  const isOlder = direction === 'older'
  const all = joinRuns(isOlder ? [...page.runs, ...known.runs] : [...known.runs, ...page.runs])
  const runs = isOlder ? all.slice(0, mostRuns) : all.slice(-mostRuns)
  const startRun = isOlder ? page.startRun : Math.max(0, page.endRun - runs.length)
  const endRun = startRun + runs.length
  const { summary, totalRuns } = page
  return {
    ...known,
    summary,
    totalRuns,
    runs,
    startRun,
    endRun,
    hasOlder: startRun > 0,
    hasNewer: endRun < totalRuns,
  }
}

/** Brings the loaded part up to date. Whoever reads further up keeps what is there. */
export function refreshTranscriptPage(
  known: TranscriptPage,
  latest: TranscriptPage,
  mostRuns: number,
): TranscriptPage {
  if (!known.hasNewer && latest.startRun <= known.endRun)
    return mergeTranscriptPage(known, latest, 'newer', mostRuns)
  const { summary, totalRuns } = latest
  return { ...known, summary, totalRuns, hasNewer: known.endRun < totalRuns }
}

/** Each run once, in its first place and as it came last. */
function joinRuns(runs: ConversationRunEvents[]) {
  const joined = new Map<string, ConversationRunEvents>()
  for (const run of runs) {
    const known = joined.get(run.runId)
    // What is the same stays the same, so that its turn is not drawn again.
    if (!known || !isSame(known, run)) joined.set(run.runId, run)
  }
  return [...joined.values()]
}

function isSame({ events: a }: ConversationRunEvents, { events: b }: ConversationRunEvents) {
  return a.length === b.length && JSON.stringify(a) === JSON.stringify(b)
}
