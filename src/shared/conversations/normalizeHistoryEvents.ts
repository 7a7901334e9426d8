/*
 * Rebuilds a history in one pass, in the order given. Events of other types are skipped, and the
 * first event kept of a run opens a counter object for it, from which the new run id, the sequence
 * and the tool call ids are drawn. Events are built field by field instead of copied, so a field
 * that is not named here does not leave the workspace. As the new ids follow from order alone, a
 * second pass hands out the same ones.
 */
import type { TransferredEvent } from '../records/conversationTransfers.ts'
import type { ContextAttachment } from '../records/runProfiles.ts'
import type { RunEvent } from '../records/runs.ts'

/** What has been counted of one run so far. */
interface NormalizedRun {
  runId: string
  /**
   * Events kept so far, which is also the sequence of the next one.
   */
  length: number
  toolCallIds: Map<string, string>
}

/**
 * A history as it may leave its workspace: what was said and done, without the ids, sessions and
 * files of this computer. Normalizing it again changes nothing. Fingerprints are made of the events'
 * JSON text, so the order of their keys must stay.
 */
export function normalizeHistoryEvents(events: readonly RunEvent[]): TransferredEvent[] {
  const runs = new Map<string, NormalizedRun>()
  const history: TransferredEvent[] = []
  for (const event of events) {
    // Must come before the run is looked up, or a run of nothing but skipped events would use up a
    // number.
    if (!isTransferred(event)) continue
    // Looked up by the original id, so a run that another one interrupts goes on counting: a, b, a
    // gives `history-1:0`, `history-2:0`, `history-1:1`.
    let run = runs.get(event.runId)
    if (!run) {
      run = { runId: `history-${runs.size + 1}`, length: 0, toolCallIds: new Map() }
      runs.set(event.runId, run)
    }
    history.push(normalizeEvent(event, run))
    // Raised after the event was built, since that reads the length as its sequence.
    run.length++
  }
  return history
}

function isTransferred(event: RunEvent): event is TransferredEvent {
  switch (event.type) {
    case 'user':
    case 'assistant':
    case 'tool':
    case 'interaction':
    case 'failed':
    case 'completed':
      return true
    // A new type of event stays out until it is listed above.
    default:
      return false
  }
}

function normalizeEvent(event: TransferredEvent, run: NormalizedRun): TransferredEvent {
  const head = {
    schemaVersion: 1,
    mode: 'interactive',
    runId: run.runId,
    sequence: run.length,
    occurredAt: event.occurredAt,
    parentRunId: null,
  } as const
  switch (event.type) {
    case 'user':
      return {
        ...head,
        type: event.type,
        text: event.text,
        contexts: (event.contexts ?? []).map(referenceOnly),
      }
    case 'assistant':
      // Without a phase the key is absent, not undefined. The item id is not carried over.
      return {
        ...head,
        type: event.type,
        text: event.text,
        partial: event.partial,
        ...(event.assistantPhase && { assistantPhase: event.assistantPhase }),
      }
    case 'tool':
      return {
        ...head,
        type: event.type,
        toolCallId: historicalToolCallId(event.toolCallId, run),
        toolName: event.toolName,
        phase: event.phase,
      }
    case 'interaction':
      // Numbered by its place in the run, not by the request: events at 3 and 5 get different ids
      // even if they share one request.
      return {
        ...head,
        type: event.type,
        requestId: `historical-question-${head.sequence}`,
        // Nobody can answer it where the history arrives.
        state: event.state === 'pending' ? 'cancelled' : event.state,
        questions: event.questions,
      }
    case 'failed':
      return {
        ...head,
        type: event.type,
        code: event.code,
        message: event.message,
        recoverable: false,
      }
    case 'completed':
      return { ...head, type: event.type, sessionId: null }
  }
}

/**
 * The index counts within one event, so the ids begin at `attachment-1` again in the next.
 */
function referenceOnly({ label, presentation }: ContextAttachment, index: number) {
  return {
    id: `attachment-${index + 1}`,
    kind: 'file' as const,
    label,
    detail: 'Attachment reference only; original file is not stored in conversation history.',
    ...(presentation && { presentation }),
  }
}

/**
 * The start and the end of a call share an id, because a known one is reused; the next unknown one
 * in the run gets the following number.
 */
function historicalToolCallId(toolCallId: string, { toolCallIds }: NormalizedRun) {
  const known = toolCallIds.get(toolCallId)
  if (known) return known
  const id = `historical-tool-${toolCallIds.size + 1}`
  toolCallIds.set(toolCallId, id)
  return id
}
