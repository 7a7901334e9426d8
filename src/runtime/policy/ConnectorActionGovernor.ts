/*
 * Connector calls pass through here twice: preflight decides whether one may run, and complete
 * turns its end into a receipt. In between, an allowed call stays in #allowed, which also serves
 * to count calls under way towards the limits and to tell whether a draft is busy. The mode, the
 * switches, the account and the policy's rules are asked in that order. Reads are then put to the
 * watchers, while changes are judged one at a time against the records. Without an allowed
 * preflight before it, complete throws.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { classifySourceFailure } from '../../shared/node/errors/classifySourceFailure.ts'
import type {
  ActionReceipt,
  PolicyRule,
  WorkspacePolicy,
} from '../../shared/records/actionPolicy.ts'
import type { ConnectorObservation } from '../../shared/records/connectors.ts'
import type {
  ConnectorCall,
  ConnectorGovernor,
  ConnectorOutcome,
  PolicyDecision,
} from '../RuntimePorts.ts'
import type { ActionRecords } from './ActionRecords.ts'
import {
  buildActionIntent,
  isDraft,
  isOfCalendar,
  namesOutlookCalendar,
} from './buildActionIntent.ts'
import { blockedReceipt, changeReceipt } from './buildActionReceipt.ts'
import type { ConnectorPorts, ConnectorRead, ReadWatcher } from './connectorPorts.ts'
import { connectorOperationKey, readReceipt, toActionReceipt } from './connectorReads.ts'
import { modeRule, switchRule } from './connectorSwitches.ts'
import { countUsage, evaluateAction } from './evaluateAction.ts'
import {
  type AllowedCall,
  decide,
  isBrowserAction,
  isMadeOnce,
  isUnaddressed,
  type JudgedCall,
  reportOperation,
} from './JudgedCall.ts'
import { OwnCalendars } from './OwnCalendars.ts'
import { SavedDrafts, savedDraftsIn } from './SavedDrafts.ts'

interface Needs {
  policy: { readPolicy(): Promise<WorkspacePolicy> }
  records: ActionRecords
  /** Without them nothing is known of any connector, so that every call is refused. */
  connectors?: ConnectorPorts
  /** The run for which another one reads. */
  parentOf?(runId: string): string | undefined
}

/** Longer than any call takes: whoever has not told its end by then never will. */
const longestCallMs = 60 * 60_000

/**
 * Judges every call of a connector's tool before it is made, and records how it ended. Nothing
 * reaches the user's accounts without it.
 */
export class ConnectorActionGovernor implements ConnectorGovernor {
  #needs: Needs
  #watchers = new Set<ReadWatcher>()
  #drafts = new SavedDrafts()
  #calendars = new OwnCalendars()
  /**
   * Orders only the judging, not the calls themselves: once a change is allowed, the next may be
   * judged while the first still runs.
   */
  #changes = new KeyedSerialQueue()
  /** The calls under way, by run and call. */
  #allowed = new Map<string, AllowedCall>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Gives back what ends it. */
  watchReads(watcher: ReadWatcher) {
    this.#watchers.add(watcher)
    return () => this.#watchers.delete(watcher)
  }

  async observeConnectorTools(observation: ConnectorObservation) {
    await this.#needs.connectors?.observeTools(observation)
  }

  async preflight(call: ConnectorCall): Promise<PolicyDecision> {
    const { connectors } = this.#needs
    const policy = await this.#needs.policy.readPolicy()
    const operation = connectors?.classify(call.runtimeProviderId, call.toolName, call.input)
    if (!connectors || !operation) {
      return {
        allowed: false,
        rule: 'unrecognized-connector-tool',
        policyVersion: policy.version,
        intent: null,
        receipt: null,
      }
    }
    await connectors.observeCall(operation, call)
    const intent = buildActionIntent(call, operation, policy.version)
    const judged: JudgedCall = { call, operation, intent, account: null }
    // When the mode and a switch would both refuse, the mode's rule is reported. The account isn't
    // looked up for a call stopped here.
    const rule = modeRule(call.mode, operation, call.input) ?? switchRule(operation, policy)
    if (rule) return this.#refuse(judged, rule)

    const decision = await connectors.authorizeAccount(operation, call.mode)
    const withAccount = { ...judged, account: decision?.account ?? null }
    if (decision?.allowed === false) return this.#refuse(withAccount, decision.rule)
    // An account that was allowed is added to a copy of the policy, for this call alone. Without a
    // decision, the policy's own list has to do.
    const granted = decision
      ? { ...policy, authorizedAccounts: [...policy.authorizedAccounts, operation.accountId] }
      : policy
    return operation.access === 'read'
      ? this.#judgeRead(withAccount, granted)
      : this.#judgeChange(withAccount, granted)
  }

  /** How a call that was allowed has ended. */
  async complete({ runId, toolCallId, toolName, output, error }: ConnectorOutcome) {
    const key = keyOf({ runId, toolCallId })
    const allowed = this.#allowed.get(key)
    if (!allowed) {
      const message = 'No authorized external operation exists for this tool call'
      throw new ProductError('policy-blocked', message)
    }
    // Checked before anything is recorded: a result under the wrong tool name leaves the call
    // under way, so that the right one can still end it.
    if (allowed.call.toolName !== toolName) {
      const message = 'Connector result does not match the authorized tool call'
      throw new ProductError('unsupported', message)
    }
    diagnostics.withRun(runId, () => reportOperation(allowed, error))
    const receipt =
      allowed.operation.access === 'read'
        ? await this.#endRead(allowed, output, error)
        : await this.#endChange(allowed, output, error)
    // Removed only after the receipt is stored. Earlier, a change would for a moment be missing
    // both from the records and from the calls under way, and #usage would count too few. When
    // storing throws, the entry stays.
    this.#allowed.delete(key)
    return receipt
  }

  /**
   * How the last change of a run ended, and whether the run was ever allowed to make one: when it
   * wasn't, a crash in the middle has left nothing behind.
   */
  receiptForRun(runId: string) {
    return this.#needs.records.ofRun(runId)
  }

  async #judgeRead(judged: JudgedCall, policy: WorkspacePolicy): Promise<PolicyDecision> {
    // Whom a search looks for is told nothing.
    const intent = { ...judged.intent, targets: [] }
    const rule = evaluateAction(intent, policy, await this.#usage())
    if (rule !== 'standing-authority') return this.#refuse(judged, rule)
    const read = this.#describeRead(judged)
    for (const watcher of this.#watchers) {
      // Only a plain false stops the read; a watcher without admitRead, or one that answers
      // nothing, lets it pass. Watchers after the refusing one aren't asked, but #tellFailure
      // still tells them.
      if ((await watcher.admitRead?.(read)) !== false) continue
      await this.#tellFailure(read, { stage: 'read', code: 'run-limit', count: 1 })
      return decide(judged, 'routine-read-budget-reached')
    }
    return this.#allow(judged)
  }

  /** One after the other: side by side, two changes could pass a limit that has room for one. */
  #judgeChange(judged: JudgedCall, policy: WorkspacePolicy) {
    // One key for all changes makes a single queue. When the second of two is judged, #allow has
    // already entered the first, so that #usage counts it.
    return this.#changes.run('', async (): Promise<PolicyDecision> => {
      const { operation, intent } = judged
      const { records } = this.#needs
      if (this.#isDraftInUse(judged)) return decide(judged, 'action-already-reserved')
      const success = await records.successOf(intent)
      if (success) return decide(judged, 'duplicate-success', success)

      // An empty list means that nobody gets anything, and the rules are still asked. Undefined
      // means that the readers can't be known, and the change is refused.
      const targets = await this.#readersOf(judged)
      if (!targets) return this.#refuse(judged, 'target-not-authorized')
      const rule = evaluateAction(
        { ...intent, targets },
        // A connector's Write switch stands for all of its changes.
        { ...policy, enabledCapabilities: [...policy.enabledCapabilities, operation.capability] },
        await this.#usage(),
      )
      // Has to come before the reservation: a change refused after it would keep its reservation,
      // with no complete to release it.
      if (rule !== 'standing-authority') return this.#refuse(judged, rule)

      // Nobody does the same click by mistake.
      const isFree = isBrowserAction(operation) || (await records.reserve(intent))
      return isFree ? this.#allow(judged) : decide(judged, 'action-already-reserved')
    })
  }

  /** Everybody who would get something; nothing when that can't be known. */
  async #readersOf(judged: JudgedCall) {
    const { capability, targets } = judged.intent
    if (isDraft(capability) || isUnaddressed(judged.intent)) return []
    if (isOfCalendar(capability))
      return namesOutlookCalendar(judged.intent) ? undefined : this.#othersAmong(targets)
    const draftIds = savedDraftsIn(judged)
    // No saved draft is named here. An 'email.send' without an address gives undefined and is
    // refused, while an 'email.reply' without one gives an empty list and goes on to the rules.
    if (!draftIds) return capability === 'email.send' && targets.length === 0 ? undefined : targets
    // Whatever address the call names besides, the draft goes where it was addressed to.
    const recipients = this.#drafts.recipientsOf(draftIds)
    return recipients && [...recipients, ...targets]
  }

  async #othersAmong(targets: string[]) {
    const own = (await this.#needs.connectors?.ownAddresses()) ?? []
    return targets.filter((target) => !own.includes(target) && !this.#calendars.has(target))
  }

  /** While a draft is being sent, no other call may put an address into it, and the reverse. */
  #isDraftInUse(judged: JudgedCall) {
    const draftIds = savedDraftsIn(judged) ?? []
    const isUsed = (draftId: string) => draftIds.includes(draftId)
    // One of the two has to be a sending. Two calls that both save draft d7 may run side by side,
    // but saving d7 while it is being sent is turned away, and so is sending it while it is being
    // saved.
    return [...this.#allowed.values()].some(
      (other) =>
        [judged, other].some(({ intent }) => intent.capability === 'email.send') &&
        savedDraftsIn(other)?.some(isUsed),
    )
  }

  /**
   * Calls whose end was never told are swept out here, as they would otherwise count towards the
   * limits and keep their drafts busy. If such a call does end later, complete finds no entry and
   * throws.
   */
  #allow(judged: JudgedCall) {
    const startedAt = performance.now()
    for (const [key, allowed] of this.#allowed) {
      if (startedAt - allowed.startedAt > longestCallMs) this.#allowed.delete(key)
    }
    this.#allowed.set(keyOf(judged.call), { ...judged, startedAt })
    return decide(judged, 'standing-authority')
  }

  /**
   * Records the refusal by its kind: a blocked read goes to the watchers and the connectors, a
   * blocked change to the records. Callers that use decide directly record no receipt.
   */
  async #refuse(judged: JudgedCall, rule: PolicyRule) {
    const { operation, intent, account } = judged
    const receipt = blockedReceipt(intent, rule, account)
    if (operation.access === 'read') {
      const read = this.#describeRead(judged)
      await this.#tellFailure(read, { stage: 'read', code: 'permission', count: 1 })
      const outcome = { status: 'blocked', message: rule, durationMilliseconds: 0 } as const
      await this.#needs.connectors?.recordRead(readReceipt(judged, outcome))
    } else await this.#needs.records.add(intent, receipt)
    return decide(judged, rule, receipt)
  }

  async #endRead(allowed: AllowedCall, output: unknown, error: string | null) {
    const read = this.#describeRead(allowed)
    const durationMilliseconds = Math.round(performance.now() - allowed.startedAt)
    // Later changes rely on this: a calendar that a read shows to be the user's own no longer
    // counts as another reader in #othersAmong.
    if (isOfCalendar(allowed.intent.capability)) this.#calendars.observe(read.input, output)
    const failure = error === null ? undefined : classifySourceFailure(new Error(error), 'read')
    if (failure) await this.#tellFailure(read, failure)
    else await this.#tell((watcher) => watcher.readSucceeded?.(read, output))
    const receipt = readReceipt(
      allowed,
      failure
        ? { status: 'failed', message: 'Connector read failed.', durationMilliseconds, failure }
        : {
            status: 'succeeded',
            message: 'Connector read completed.',
            durationMilliseconds,
            output,
          },
    )
    await this.#needs.connectors?.recordRead(receipt)
    return toActionReceipt(allowed.intent, receipt)
  }

  async #endChange(allowed: AllowedCall, output: unknown, error: string | null) {
    const { operation, intent, account } = allowed
    const { records } = this.#needs
    const receipt = changeReceipt(intent, { output, error }, account)
    // Done before the first await, so that the draft's recipients are up to date before this call
    // leaves #allowed and the draft can be sent.
    if (isDraft(operation.capability)) this.#noteDraft(allowed, receipt)
    await records.add(intent, receipt)
    // Browser actions hold no reservation. An uncertain change keeps its own, since making it
    // again could make it twice.
    if (isBrowserAction(operation) || receipt.status === 'uncertain') return receipt
    // A success that would be doubled by repeating it is remembered. After a failure, or a success
    // that may be repeated, the same change can be reserved again.
    if (receipt.status === 'succeeded' && isMadeOnce(operation)) {
      await records.remember(intent, receipt)
    } else await records.release(intent)
    return receipt
  }

  #noteDraft(judged: JudgedCall, { status, providerOperationId }: ActionReceipt) {
    const { input } = judged.call
    const draftIds = savedDraftsIn(judged) ?? []
    // Nobody knows which recipients were saved, so the draft is forgotten and sending it is
    // refused. After a failed save, what was known stays.
    if (status === 'uncertain') this.#drafts.forget(draftIds)
    if (status !== 'succeeded') return
    if (judged.intent.capability !== 'email.draft.create') this.#drafts.update(draftIds, input)
    else if (providerOperationId) this.#drafts.create(providerOperationId, input)
  }

  /**
   * A call allowed a moment ago counts before it has a receipt in today's records.
   */
  async #usage() {
    const underWay = [...this.#allowed.values()].map(({ intent }) => intent)
    return countUsage(await this.#needs.records.today(), underWay)
  }

  /**
   * Built anew at each use, so that occurredAt is the time of the telling, not of the call's
   * start. Without a parent run, runId and callerRunId are the same.
   */
  #describeRead(judged: JudgedCall): ConnectorRead {
    const { call, operation, account } = judged
    const { runId, mode, toolName, input } = call
    return {
      operation,
      runId: this.#needs.parentOf?.(runId) ?? runId,
      callerRunId: runId,
      mode,
      toolName,
      input,
      account,
      operationKey: connectorOperationKey(judged),
      occurredAt: new Date().toISOString(),
    }
  }

  #tellFailure(read: ConnectorRead, failure: SourceFailure) {
    return this.#tell((watcher) => watcher.readFailed?.(read, failure))
  }

  async #tell(notice: (watcher: ReadWatcher) => void | Promise<void>) {
    for (const watcher of this.#watchers) {
      try {
        await notice(watcher)
      } catch (failure) {
        // The call itself has ended well, and others wait to hear of it.
        diagnostics.capture('connector.failed', failure)
      }
    }
  }
}

function keyOf({ runId, toolCallId }: Pick<ConnectorCall, 'runId' | 'toolCallId'>) {
  // As JSON, the two ids can't run together: joined by a colon, run 'a:b' with call 'c' and run
  // 'a' with call 'b:c' would share one key.
  return JSON.stringify([runId, toolCallId])
}
