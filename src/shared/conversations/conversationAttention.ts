import type { ActionIntent, ActionReceipt } from '../records/actionPolicy.ts'
import type { ConversationAttention } from '../records/conversations.ts'
import type { RunEvent } from '../records/runs.ts'

/** An action whose last receipt reports no success. */
interface OpenAction {
  status: 'failed' | 'blocked' | 'uncertain'
  /** What a reading action read; the same read can make up for it later. */
  readScope: string | undefined
  readAgain: boolean
}

/**
 * What the answer to the user's last message leaves for the user to look at. The fallback holds for
 * events in which the user says nothing.
 */
export function conversationAttention(
  events: readonly RunEvent[],
  fallback: ConversationAttention = 'none',
): ConversationAttention {
  const start = events.findLastIndex(({ type }) => type === 'user')
  const answer =
    start < 0 ? events : events.slice(start).filter(({ runId }) => runId === events[start]!.runId)
  const actions = new Actions()
  let attention = start < 0 ? fallback : 'none'
  let failed = false
  let completed = false

  for (const event of answer) {
    if (event.type === 'action') actions.begin(event.intent)
    if (event.type === 'completed') completed = true
    if (event.type === 'failed') {
      failed = !isStoppedByUser(event)
      actions.cutOff()
    }
    if (event.type === 'receipt') {
      const succeeded = actions.settle(event.receipt)
      if (succeeded && attention === 'blocked') attention = 'none'
    }
    if (event.type === 'policy' && event.decision === 'allowed') actions.allow(event.toolCallId)
    if (event.type === 'policy' && event.decision === 'blocked') {
      if (attention !== 'uncertain' && attention !== 'failed') attention = 'blocked'
    }
  }

  const open = actions.unsettled({ ignoreReadAgain: completed && !failed })
  if (attention === 'uncertain' || open.has('uncertain')) return 'uncertain'
  if (failed || attention === 'failed' || open.has('failed')) return 'failed'
  return open.has('blocked') ? 'blocked' : attention
}

/** What a crash has cut off can't be taken up again, and the user may not know of it. */
function isStoppedByUser({ code, recoverable }: Extract<RunEvent, { type: 'failed' }>) {
  return code === 'redirected' || (code === 'cancelled' && recoverable)
}

class Actions {
  #intents = new Map<string, ActionIntent>()
  #open = new Map<string, OpenAction>()
  #allowedCalls = new Set<string>()
  /** Changes that may have been made by now. */
  #underWay = new Set<string>()

  allow(toolCallId: string) {
    this.#allowedCalls.add(toolCallId)
  }

  begin(intent: ActionIntent) {
    const { idempotencyFingerprint, toolCallId, capability } = intent
    this.#intents.set(idempotencyFingerprint, intent)
    const isRead = /\.(read|search)$/.test(capability)
    if (!isRead && this.#allowedCalls.has(toolCallId)) this.#underWay.add(idempotencyFingerprint)
  }

  /** The run has ended before it told how its changes did. */
  cutOff() {
    for (const fingerprint of this.#underWay) {
      this.#open.set(fingerprint, { status: 'uncertain', readScope: undefined, readAgain: false })
    }
  }

  /** Answers whether the action succeeded. */
  settle({ intentFingerprint, status }: ActionReceipt) {
    this.#underWay.delete(intentFingerprint)
    const readScope = readScopeOf(this.#intents.get(intentFingerprint))
    if (status !== 'succeeded' && status !== 'compensated') {
      this.#open.set(intentFingerprint, { status, readScope, readAgain: false })
      return false
    }
    this.#open.delete(intentFingerprint)
    if (status === 'succeeded' && readScope) {
      for (const action of this.#open.values()) {
        if (action.status === 'failed' && action.readScope === readScope) action.readAgain = true
      }
    }
    return true
  }

  unsettled({ ignoreReadAgain }: { ignoreReadAgain: boolean }) {
    const open = [...this.#open.values()].filter((action) => !(ignoreReadAgain && action.readAgain))
    return new Set(open.map(({ status }) => status))
  }
}

function readScopeOf(intent: ActionIntent | undefined) {
  if (!intent?.capability.endsWith('.read')) return undefined
  return JSON.stringify([intent.connectorId, intent.accountId, intent.capability])
}
