/*
 * Makes conversations, their runs and queued messages with fixed ids and times, so that tests can
 * compare them exactly. `makeConversation` joins a record with the events of its exchanges, and
 * each exchange is one run from `makeRun`. The times all count from one moment, and the
 * conversation's id is the same throughout, so the parts fit together by default.
 */
import type { ConversationRun } from '../../src/conversations/runs/ActiveConversationRuns.ts'
import type { StoredConversation } from '../../src/conversations/store/ConversationStore.ts'
import type {
  ConversationRecord,
  StoredQueuedMessage,
} from '../../src/shared/records/conversations.ts'
import type { RunEvent } from '../../src/shared/records/runs.ts'

const startOfTime = Date.parse('2030-05-01T08:00:00Z')

export const runProfile = {
  providerId: 'anthropic',
  modelId: 'default',
  reasoningOptionId: 'default',
}

type EventFacts = { type: RunEvent['type'] } & Record<string, unknown>

/** The events of one run, one second after the other. */
export function makeRun(runId: string, events: EventFacts[], minute = 0) {
  // Positions give both order and time: event 3 of a run in minute 2 has sequence 3 and occurs at
  // 08:02:03. The facts come last and may replace either.
  return events.map((facts, sequence) => ({
    schemaVersion: 1,
    runId,
    mode: 'interactive',
    sequence,
    occurredAt: new Date(startOfTime + minute * 60_000 + sequence * 1000).toISOString(),
    parentRunId: null,
    ...facts,
  })) as RunEvent[]
}

/** A question and its answer. */
export function makeExchange(number: number, question = `Question ${number}`) {
  const answer = { type: 'assistant', text: `Answer ${number}`, partial: false } as const
  const facts = [
    { type: 'user', text: question } as const,
    answer,
    { type: 'completed', sessionId: null } as const,
  ]
  // The number is also the minute, so exchange 1 begins at 08:01:00, after the three events of
  // exchange 0 at 08:00:00 to 08:00:02.
  return makeRun(`run-${number}`, facts, number)
}

/**
 * By default the latest run is 'run-0', the run of a single exchange; with more exchanges, `facts`
 * can name a later one.
 */
export function makeConversationRecord(facts: Partial<ConversationRecord> = {}) {
  const time = new Date(startOfTime).toISOString()
  return {
    schemaVersion: 2,
    conversationId: 'talk',
    workspaceId: 'home',
    latestRunId: 'run-0',
    title: 'A talk',
    titleSource: 'automatic',
    createdAt: time,
    updatedAt: time,
    lastViewedAt: time,
    pinnedAt: null,
    archivedAt: null,
    trashedAt: null,
    providerSessions: [],
    lastAssistantEvent: null,
    readThroughEvent: null,
    manuallyUnread: false,
    attention: 'none',
    ...facts,
  } satisfies ConversationRecord
}

/** A conversation of some questions and answers. */
export function makeConversation(
  exchanges = 1,
  facts: Partial<ConversationRecord> = {},
): StoredConversation {
  // Numbers begin at 0: two exchanges give six events, of 'run-0' and then 'run-1'. With 0
  // exchanges there are no events.
  const events = Array.from({ length: exchanges }, (_, number) => makeExchange(number)).flat()
  return { metadata: makeConversationRecord(facts), events }
}

/**
 * Belongs to the same conversation as the default record, and shares its run profile.
 */
export function makeQueuedMessage(facts: Partial<StoredQueuedMessage> = {}): StoredQueuedMessage {
  return {
    id: 'message',
    conversationId: 'talk',
    prompt: 'And then?',
    contexts: [],
    runProfile,
    queuedAt: new Date(startOfTime).toISOString(),
    resolvedContexts: [],
    transientAuthorizedRoots: [],
    ...facts,
  }
}

/** A run under way, as the register of active runs holds it. */
export function makeActiveRun(facts: Partial<ConversationRun> = {}): ConversationRun {
  // The id differs from 'run-0', so by default this run isn't the one already stored in a
  // conversation of one exchange. Releasing its lease does nothing; a test that watches for the
  // release gives its own.
  return {
    runId: 'run-1',
    conversationId: 'talk',
    workspaceId: 'home',
    startedAt: new Date(startOfTime).toISOString(),
    profile: runProfile,
    lease: { release() {} },
    ...facts,
  }
}
