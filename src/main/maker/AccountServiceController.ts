/*
 * Queues usage events and feedback in the store, and sends them in passes that `flush` starts.
 * Queue, draft, milestones and receipts live in the stored state; the back-off and the last
 * interaction are kept in memory and begin anew with each controller. A pass reads the credential
 * once, sends one batch of events, then the waiting feedback item by item, and removes or marks
 * what the service has answered. Records carry their account and installation, and go out only
 * under the same ones. A failed pass leaves its unanswered records in place and delays the next.
 */
import { randomUUID } from 'node:crypto'
import { ServiceError, serviceErrorCodeSchema } from '../../shared/errors/ServiceError.ts'
import {
  DefaultFeedbackDraft,
  type FeedbackDiagnostic,
  type FeedbackDraft,
  FeedbackLimits,
  type FeedbackState,
  type StoredFeedbackAttachment,
} from '../../shared/records/feedback.ts'
import { type UsageEvent, usageEventSchema } from '../../shared/records/usageReports.ts'
import type { AccountServiceClient } from './AccountServiceClient.ts'
import type { AnnouncementSession } from './AnnouncementsClient.ts'
import { pruneReporting } from './pruneReporting.ts'
import {
  EmptyFeedback,
  type FeedbackOutboxItem,
  type ServiceState,
  type ServiceStateStore,
} from './ServiceStateStore.ts'

/** What the client shows to the service, and the account that it belongs to. */
export interface MakerCredential {
  accountId: string
  token: string
}

type InstallationFacts = Pick<UsageEvent, 'appVersion' | 'platform' | 'build'>

/** A use of a feature, as the service that notices it reports it. */
export type RecordedEvent = Omit<
  UsageEvent,
  'id' | 'occurredAt' | 'count' | keyof InstallationFacts
>

interface Needs {
  client: AccountServiceClient
  store: ServiceStateStore
  /** Null while the service is not set up: then nothing is recorded or sent. */
  credential: () => MakerCredential | null
  /**
   * Added to each event when it is recorded, and to each feedback item when it is submitted.
   */
  installation: InstallationFacts
}

/** Reported once for each account and feature. */
const milestoneEvents = new Set<UsageEvent['name']>([
  'setup.started',
  'setup.submitted',
  'setup.history-completed',
  'result.completed',
  'result.viewed',
])

const interactionMilliseconds = 60_000
const eventsAtOnce = 100
/**
 * Counts items without a receipt, under any account, including refused ones until they are
 * revised.
 */
const unsentFeedback = 10
const submittedFeedback = 100

/** Keeps usage events and feedback, and delivers them to the maker's service. */
export class AccountServiceController {
  #needs: Needs
  /**
   * Zero lets the first interaction after a start through.
   */
  #lastInteraction = 0
  /**
   * The pass that is under way, shared by callers of `flush`; undefined between passes.
   */
  #pass: Promise<void> | undefined
  #failedPasses = 0
  /**
   * Earliest time for the next pass, in milliseconds since the epoch.
   */
  #retryAt = 0

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async record(event: RecordedEvent) {
    const credential = this.#needs.credential()
    if (!credential) return
    const { accountId } = credential
    const now = Date.now()
    if (event.name === 'interaction') {
      if (now - this.#lastInteraction < interactionMilliseconds) return
      // Set before the store is awaited, so that a second interaction arriving meanwhile is
      // already held back.
      this.#lastInteraction = now
    }
    // Marking the milestone and queueing its event happen in one change, so neither is saved
    // without the other.
    await this.#needs.store.change((state) => {
      const reached = state.milestones[accountId] ?? []
      // `result.viewed` for `setup` gives `result.viewed:setup`; an event without a feature ends
      // in the colon.
      const milestone = `${event.name}:${event.feature ?? ''}`
      if (!milestoneEvents.has(event.name)) return this.#enqueue(state, accountId, event)
      if (reached.includes(milestone)) return state
      const milestones = { ...state.milestones, [accountId]: [...reached, milestone] }
      return this.#enqueue({ ...state, milestones }, accountId, event)
    })
  }

  /** What the announcements client shows to the service; null while the service is not set up. */
  async announcementSession(): Promise<AnnouncementSession | null> {
    const credential = this.#needs.credential()
    if (!credential) return null
    const { installationId } = await this.#needs.store.read()
    return { ...credential, installationId, appVersion: this.#needs.installation.appVersion }
  }

  async feedbackState(): Promise<FeedbackState> {
    // Without a credential this is undefined and matches no item, so `pending` is empty while the
    // draft still shows.
    const accountId = this.#needs.credential()?.accountId
    const state = await this.#needs.store.read()
    // Contents and hashes stay behind; only what describes the attachments goes out. The
    // diagnostic's size is estimated from its text length with padding included: eight characters
    // give 6.
    return {
      draft: state.feedbackDraft,
      attachments: state.feedbackAttachments.map(({ id, name, mediaType, bytes }) => ({
        id,
        name,
        mediaType,
        bytes,
      })),
      hasDiagnostic: state.feedbackDiagnostic !== null,
      diagnosticBytes: Math.floor(((state.feedbackDiagnostic?.base64.length ?? 0) * 3) / 4),
      pending: state.feedback.filter((item) => item.accountId === accountId).map(viewOutboxItem),
    }
  }

  saveDraft(feedbackDraft: FeedbackDraft) {
    return this.#changeFeedback((state) => ({ ...state, feedbackDraft }))
  }

  /** Attaches the diagnostics that the user has reviewed; null takes them off again. */
  attachReviewed(feedbackDiagnostic: FeedbackDiagnostic | null) {
    return this.#changeFeedback((state) => withinLimits({ ...state, feedbackDiagnostic }))
  }

  /** Adds what is not attached yet: all of it, or nothing when that would be too much. */
  addFeedbackAttachments(added: StoredFeedbackAttachment[]) {
    return this.#changeFeedback((state) => {
      const all = [...state.feedbackAttachments, ...added]
      // Keeps the first file of each content: hashes a, b with b, c added become a, b, c. The name
      // plays no part, and a file already attached keeps its id.
      const feedbackAttachments = all.filter(
        ({ sha256 }, index) => all.findIndex((other) => other.sha256 === sha256) === index,
      )
      return withinLimits({ ...state, feedbackAttachments })
    })
  }

  removeFeedbackAttachment(id: string) {
    return this.#changeFeedback((state) => ({
      ...state,
      feedbackAttachments: state.feedbackAttachments.filter((attachment) => attachment.id !== id),
    }))
  }

  /** Takes the draft as it stands and sends it as soon as the service can be reached. */
  async submitFeedback() {
    const credential = this.#needs.credential()
    if (!credential) throw new ServiceError('service-unavailable')
    const { appVersion, platform } = this.#needs.installation
    // The checks run inside the change, on the state that it replaces. A refusal throws, which
    // leaves the draft as it was.
    const feedback = await this.#changeFeedback((state) => {
      const description = state.feedbackDraft.description.trim()
      if (!description) throw new ServiceError('invalid-request')
      if (state.feedback.filter(({ receipt }) => !receipt).length >= unsentFeedback) {
        throw new ServiceError('throttled')
      }
      // The id is made once and stays with the item through repeated attempts. Installation facts
      // are fixed now, so a later update of the application does not alter them.
      const item: FeedbackOutboxItem = {
        id: randomUUID(),
        accountId: credential.accountId,
        installationId: state.installationId,
        appVersion,
        platform,
        draft: { ...state.feedbackDraft, description },
        diagnostic: state.feedbackDiagnostic,
        attachments: state.feedbackAttachments,
        receipt: null,
        failure: null,
      }
      // Emptying the draft and queueing the item is one step, so the content is never in both
      // places or in neither.
      return { ...state, ...EmptyFeedback, feedback: [...state.feedback, item] }
    })
    // What this pass can't deliver waits for the next one.
    this.flush().catch(() => {})
    return feedback
  }

  /** Takes a submission that the service refused back into the draft, which must be empty. */
  reviseFeedback(id: string) {
    const accountId = this.#needs.credential()?.accountId
    return this.#changeFeedback((state) => {
      const item = state.feedback.find((item) => item.id === id && item.accountId === accountId)
      // Only a refused item can come back. One that still waits might be on its way to the service
      // at this moment.
      if (!item?.failure || item.receipt) throw new ServiceError('invalid-request')
      const { feedbackDraft, feedbackDiagnostic, feedbackAttachments } = state
      // Anything in the draft would be overwritten below, so a diagnostic or a file alone is
      // enough to stop it.
      if (feedbackDraft.description.trim() || feedbackDiagnostic || feedbackAttachments.length) {
        throw new ServiceError('conflict')
      }
      return {
        ...state,
        feedbackDraft: item.draft,
        feedbackDiagnostic: item.diagnostic,
        feedbackAttachments: item.attachments,
        feedback: state.feedback.filter((other) => other !== item),
      }
    })
  }

  /** Delivers what waits, unless a failure was too recent. Fails when the service does. */
  flush() {
    // Callers during a pass get the same promise, so two passes never send the same records side
    // by side. It is cleared on success and failure alike; otherwise no further pass could start.
    this.#pass ??= this.#flushOnce().finally(() => {
      this.#pass = undefined
    })
    return this.#pass
  }

  async #flushOnce() {
    const credential = this.#needs.credential()
    // Too early or not set up is no failure: the promise resolves and nothing is sent.
    if (!credential || Date.now() < this.#retryAt) return
    try {
      // Events go first, so when they fail the feedback is not tried in this pass.
      await this.#deliverEvents(credential)
      await this.#deliverFeedback(credential)
      this.#failedPasses = 0
    } catch (failure) {
      this.#failedPasses += 1
      // The first failure gives 2 seconds, the third 8, the eighth and later ones 256. With the
      // spread below, 2 seconds become 1.6 to 2.4.
      const wait = 1000 * 2 ** Math.min(this.#failedPasses, 8)
      // Spread out, so that not every installation comes back at the same moment.
      this.#retryAt = Date.now() + wait * (0.8 + 0.4 * Math.random())
      throw failure
    }
  }

  async #deliverEvents({ accountId, token }: MakerCredential) {
    const { client, store } = this.#needs
    // Expired events are counted before the batch is chosen, so the report of the loss can go out
    // in the same pass.
    await store.change((state) => this.#reportDropped(pruneReporting(state, Date.now()), accountId))

    const state = await store.read()
    const batch = state.reporting.filter(isSentBy(accountId, state)).slice(0, eventsAtOnce)
    if (!batch.length) return
    const events = batch.map(({ event }) => event)
    // The service may take only part of the batch; the rest stays queued for a later pass.
    const taken = new Set(await client.events(token, state.installationId, events))
    // Holds the entries themselves, not their ids: the filter below relies on the store still
    // having the same objects. Events recorded during the request are not in the set and stay.
    const delivered = new Set(batch.filter(({ event }) => taken.has(event.id)))
    await store.settle((state) => ({
      ...state,
      reporting: state.reporting.filter((entry) => !delivered.has(entry)),
    }))
  }

  async #deliverFeedback(credential: MakerCredential) {
    const { client, store } = this.#needs
    // The token is compared too, so a renewed one ends the loop even for the same account.
    const isSame = () => {
      const current = this.#needs.credential()
      return current?.accountId === credential.accountId && current.token === credential.token
    }
    while (isSame()) {
      // Read anew each time: another submission may have come in the meantime.
      const state = await store.read()
      // The oldest unanswered item of this account. Refused ones are skipped, or they would block
      // those behind them.
      const item = state.feedback
        .filter(isSentBy(credential.accountId, state))
        .find(({ receipt, failure }) => !receipt && !failure)
      if (!item) return
      // Throws when the service is away, which ends the pass and leaves this item and the later
      // ones waiting.
      const answered = await sendFeedback(client, credential.token, item)
      // Applied to the state as it is now, not the one read above, so a draft edited or an item
      // added during the request is kept.
      await store.settle((state) => ({
        ...state,
        feedback: forgetOldReceipts(
          state.feedback.map((other) => (other.id === item.id ? answered : other)),
        ),
      }))
    }
  }

  #enqueue(state: ServiceState, accountId: string, event: RecordedEvent & { count?: number }) {
    // An event that does not fit the schema throws here, before it can enter the queue.
    const complete = usageEventSchema.parse({
      ...event,
      ...this.#needs.installation,
      id: randomUUID(),
      occurredAt: new Date().toISOString(),
    })
    const entry = { accountId, installationId: state.installationId, event: complete }
    // Expired entries are also removed on recording, so the queue is tidied even while nothing can
    // be delivered.
    return pruneReporting({ ...state, reporting: [...state.reporting, entry] }, Date.now())
  }

  #reportDropped(state: ServiceState, accountId: string) {
    const count = Math.min(state.dropped[accountId] ?? 0, 100_000)
    if (!count) return state
    // The tally is cleared in the same change that queues the report, so a loss is not reported
    // twice. If sending fails, the report waits in the queue like other events.
    const dropped = { ...state.dropped, [accountId]: 0 }
    return this.#enqueue({ ...state, dropped }, accountId, { name: 'reporting.dropped', count })
  }

  async #changeFeedback(change: (state: ServiceState) => ServiceState) {
    // The view is read after the change, so callers get the state that includes it.
    await this.#needs.store.change(change)
    return this.feedbackState()
  }
}

/** Whether a record was made under this account, by this installation. */
function isSentBy(accountId: string, { installationId }: ServiceState) {
  return (record: { accountId: string; installationId: string }) =>
    record.accountId === accountId && record.installationId === installationId
}

/** The item with the service's answer. A refusal is final; any other failure is the caller's. */
async function sendFeedback(
  client: AccountServiceClient,
  token: string,
  item: FeedbackOutboxItem,
): Promise<FeedbackOutboxItem> {
  try {
    const receipt = await client.feedback(token, item)
    // Once accepted, the content is dropped and the receipt stays for the list of submissions.
    return { ...item, receipt, draft: DefaultFeedbackDraft, diagnostic: null, attachments: [] }
  } catch (error) {
    // These two codes concern the content, so sending it again would not help. Being throttled or
    // unavailable passes, and is thrown on to start the waiting time.
    const refused =
      error instanceof ServiceError && ['invalid-request', 'conflict'].includes(error.code)
    if (!refused) throw error
    return { ...item, failure: error.code }
  }
}

function forgetOldReceipts(feedback: FeedbackOutboxItem[]) {
  // With 101 receipts the surplus is 1: the first receipt in the list goes and the others stay.
  // Items without a receipt are kept and do not use up the surplus. A negative surplus removes
  // nothing.
  let surplus = feedback.filter(({ receipt }) => receipt).length - submittedFeedback
  return feedback.filter(({ receipt }) => !receipt || surplus-- <= 0)
}

function withinLimits(state: ServiceState) {
  const { feedbackDiagnostic, feedbackAttachments } = state
  const diagnostic = feedbackDiagnostic?.base64 ?? ''
  // The sum starts with the decoded size of the diagnostic, so it shares the total with the files.
  const bytes = feedbackAttachments.reduce(
    (total, attachment) => total + attachment.bytes,
    Buffer.byteLength(diagnostic, 'base64'),
  )
  if (
    feedbackAttachments.length > FeedbackLimits.count ||
    diagnostic.length > FeedbackLimits.base64Length ||
    bytes > FeedbackLimits.totalBytes
  ) {
    throw new ServiceError('invalid-request')
  }
  return state
}

function viewOutboxItem({ id, receipt, failure }: FeedbackOutboxItem) {
  // A receipt outranks a failure, and an item with neither still waits. A stored failure that is
  // not a known code is shown as null.
  return {
    id,
    status: receipt ? ('submitted' as const) : failure ? ('failed' as const) : ('waiting' as const),
    reference: receipt?.reference ?? null,
    failure: serviceErrorCodeSchema.safeParse(failure).data ?? null,
  }
}
