/*
 * Takes one account's stored conversations forward by one turn of a scan. Control goes from run
 * through judging what is already read, searching the inbox, and reading and judging what the
 * search found, to #finish, which yields, fails or completes. The store carries progress between
 * these steps and between turns: pending holds what is found but unread, threads what is read, and
 * scanFrom, scanThrough and cursor the open search. The selected account and the settings are
 * checked again at reads and writes. run has to set #selected, #startedAt and #account before the
 * other steps can work.
 */
import { Temporal } from 'temporal-polyfill'
import type { RoutineHandlerResult } from '../../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { findQuote } from '../../shared/findQuote.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { localDateOfInstant } from '../../shared/records/calendar.ts'
import {
  type LinkedInAccount,
  type LinkedInAccountReview,
  type LinkedInMessagesState,
  type LinkedInThreadEvidence,
  type LinkedInThreadRef,
  type LinkedInThreadReview,
  newLinkedInThreadReview,
} from '../../shared/records/linkedIn.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { linkedInEvidenceRevision } from '../evidenceRevisions.ts'
import { forgetFailures, hasFailedIn, isLeftOut, lastFailureOf } from '../itemFailures.ts'
import { LinkedInBudgets } from '../LinkedInBudgets.ts'
import type { LinkedInTurn } from '../LinkedInTurn.ts'
import { endsAsBefore } from './endsAsBefore.ts'
import type { LinkedInBrowserReader } from './LinkedInBrowserReader.ts'
import { type LinkedInMessagesStore, requireAccountReview } from './LinkedInMessagesStore.ts'
import { needsJudgment } from './needsJudgment.ts'

export interface ReviewNeeds {
  store: LinkedInMessagesStore
  reader: LinkedInBrowserReader
  timezone(): string
  /** What the memory says of the people in a conversation. */
  context(evidence: LinkedInThreadEvidence): Promise<string>
  changed(): void
}

const { acquisitionMs, discoveryMs, judgmentMs, discoveryPageSize, batchSize } = LinkedInBudgets
/**
 * Caps how many stored conversations a search is told about: the last 200 of the list.
 */
const mostKnownThreads = 200

/** One turn through the conversations: judge what is read, find what has changed, read that. */
export class MessageReview {
  #needs: ReviewNeeds
  #turn: LinkedInTurn
  /** Only judges again what the user has asked for. */
  #draftsOnly: boolean
  /**
   * Set by run once the account is known. saveProblem may be called before that, so it uses this
   * only while discovering.
   */
  #account!: LinkedInAccount
  #startedAt = ''
  /**
   * Undefined until run has read the state, and null when no account is selected. #readState and
   * saveProblem let undefined pass, as there is nothing yet to compare with.
   */
  #selected: string | null | undefined
  /**
   * Stays true when the search throws, which is how saveProblem tells a search that timed out from
   * a read or judgment that did.
   */
  #isDiscovering = false

  constructor(needs: ReviewNeeds, turn: LinkedInTurn, draftsOnly: boolean) {
    this.#needs = needs
    this.#turn = turn
    this.#draftsOnly = draftsOnly
  }

  async run(): Promise<RoutineHandlerResult> {
    const turn = this.#turn
    const state = await this.#readState()
    const selected = state.selectedAccount
    this.#selected = selected
    this.#startedAt = turn.now()
    if (this.#draftsOnly && selected) {
      this.#account = requireAccountReview(state, selected).account
      await this.#judgeConversations()
      return this.#finish()
    }
    const waiting = selected && (await turn.waitsForBrowser(selected))
    if (waiting) return waiting
    turn.report('Checking your LinkedIn account…', { completed: 0 })
    this.#account = await turn.identify(this.#needs.reader)
    // Read from the store before #finish can clear it: a timeout left by an earlier turn makes
    // this search ask for one conversation.
    const timedOut = (await this.#readState()).problem?.code === 'timeout'
    const refused = await turn.refuseOther(this.#account, (problem) =>
      this.#update((latest) => {
        latest.problem = problem
      }),
    )
    if (refused) return refused

    await this.#openScan()
    // What earlier turns have read comes first, since #discover does nothing while a conversation
    // is still waiting to be read or judged.
    await this.#judgeConversations()
    await this.#discover(timedOut ? 1 : discoveryPageSize)
    await this.#readConversations()
    return this.#finish()
  }

  /** Only while the user still wants it, also after the turn's time is over. */
  async saveProblem(problem: RoutineProblem) {
    const { window } = this.#turn
    // Where #update would throw, this returns quietly: a problem is not worth recording once the
    // review is off or another account is selected.
    await this.#needs.store.update(
      (state) => {
        const isSelected = this.#selected === undefined || this.#selected === state.selectedAccount
        if (!state.settings.enabled || !isSelected) return
        state.problem = problem
        if (!this.#isDiscovering || problem.code !== 'timeout') return
        // The next #discover takes the smallest of its limits, so storing 1 makes it ask for one
        // conversation.
        requireAccountReview(state, this.#account.profileUrl).discoveryPageSize = 1
      },
      () => window.assertOwner(),
    )
  }

  /** From the end of the last scan to now. One that is still open goes on. */
  #openScan() {
    return this.#updateReview((review, { settings }) => {
      // An open scan keeps its window and cursor, so one that takes several turns searches a fixed
      // span.
      if (review.scanThrough !== null) return
      const { lookbackDays } = settings
      const earliest = daysBefore(this.#startedAt, lookbackDays, this.#needs.timezone())
      review.scanThrough = this.#startedAt
      // A start left by endSearch wins, then the end of the last closed scan. lookbackDays counts
      // only when there is neither.
      review.scanFrom ??= review.lastCheckedAt ?? earliest
      review.discoveryComplete = false
      review.cursor = null
    })
  }

  async #judgeConversations() {
    const turn = this.#turn
    const unjudged = this.#unjudged(await this.#readReview())
    // A negative end would make slice drop entries from the back instead of returning none, hence
    // the floor of 0.
    const candidates = unjudged.slice(0, Math.max(0, this.#room))
    // With 3 reviewed and 2 candidates the total is 5, so progress does not start over when this
    // runs again after a read.
    const total = turn.reviewed + candidates.length
    for (const candidate of candidates) {
      // What is left stays unjudged in the store, so #finish yields instead of completing.
      if (!turn.window.canStart(judgmentMs)) return
      const { evidence, revision } = candidate
      await this.#attempt(evidence.url, revision, () => this.#judge(candidate, total))
    }
  }

  async #judge(candidate: LinkedInThreadReview, total: number) {
    const turn = this.#turn
    const { evidence, revision } = candidate
    const context = await this.#needs.context(evidence)
    // Read after the context, which may take a while to gather, so the question carries the latest
    // settings.
    const { settings } = await this.#readState()
    // Taken from the start of the turn, so conversations judged on either side of midnight get the
    // same day.
    const today = localDateOfInstant(this.#startedAt, this.#needs.timezone())
    const question = { evidence, settings, context, today }
    turn.report('Reviewing LinkedIn conversations…', { phase: 'generating', total })
    const judgment = await turn.step(
      (request) => this.#needs.reader.review(request, question),
      judgmentMs,
    )
    const source = evidence.messages.find(({ id }) => id === judgment.evidenceMessageId)
    const quote = source && findQuote(source.text, judgment.evidenceQuote)
    // An answer whose quote is not found in the very message it names is dropped before anything
    // is stored, and the conversation stays unjudged.
    if (!quote) {
      const message = 'LinkedIn judgment lacks supporting message evidence.'
      throw new ProductError('validation-failed', message)
    }
    await this.#updateReview((review, latest) => {
      const thread = findThread(review, evidence.url)
      // The conversation may have been read again while the model worked. A judgment of the older
      // messages must not mark the newer ones as judged.
      if (thread?.revision !== revision) return
      thread.judgment = { ...judgment, evidenceQuote: quote.slice(0, 1000) }
      thread.judgedRevision = revision
      forgetFailures(review, evidence.url)
      // What the user has written meanwhile, or before, stays.
      const isUntouched = thread.editRevision === candidate.editRevision
      // The judgment itself is kept either way. After an edit made meanwhile, regenerate is not
      // cleared, so needsJudgment still asks for a draft that was requested.
      if (!isUntouched || (thread.draftEdited && !candidate.regenerate)) return
      thread.draft = latest.settings.suggestedReplies ? judgment.draft : ''
      thread.draftEdited = false
      thread.regenerate = false
      thread.editRevision += 1
    })
    // A judgment that throws does not get here and so takes nothing from #room.
    turn.reviewed += 1
  }

  /** Finds the next few conversations, once all found before are read and judged. */
  async #discover(mostAtATime: number) {
    const turn = this.#turn
    const review = await this.#readReview()
    const { scanFrom, scanThrough, cursor } = review
    const hasOthers = this.#unread(review).length > 0 || this.#unjudged(review).length > 0
    if (review.discoveryComplete || hasOthers || this.#room <= 0) return
    if (!turn.window.canStart(discoveryMs)) return
    if (!scanFrom || !scanThrough) {
      const message = 'LinkedIn discovery checkpoint is incomplete.'
      throw new ProductError('validation-failed', message)
    }
    turn.report('Finding LinkedIn conversations…', { completed: 0 })
    this.#isDiscovering = true
    // With 1 after a timeout, a stored size of 5 and a batch of 3, the search asks for 1.
    const pageSize = Math.min(
      mostAtATime,
      review.discoveryPageSize ?? discoveryPageSize,
      turn.batchSize(discoveryPageSize),
    )
    const search = {
      account: this.#account,
      from: scanFrom,
      through: scanThrough,
      cursor,
      pageSize,
      knownThreads: review.threads.slice(-mostKnownThreads).map(refOf),
    }
    const page = await turn.step(
      (request) => this.#needs.reader.discover(request, search),
      discoveryMs,
    )
    let isIdle = false
    await this.#updateReview((latest) => {
      const before = latest.pending.length
      turn.noteUnusable(latest, page.unusable)
      // An unknown URL gives undefined here, so new conversations pass the filter just as known
      // ones with another activityAt do.
      const found = page.threads.filter(
        ({ url, activityAt }) => findThread(latest, url)?.evidence.activityAt !== activityAt,
      )
      // This is the cursor the search began with, and null marks a first page, when open requests
      // are queued too. Found ones go first because addPending skips a URL that is already
      // pending.
      addPending(latest, cursor === null ? [...found, ...openRequests(latest)] : found)
      latest.cursor = page.cursor
      latest.discoveryComplete = page.complete
      latest.discoveryPageSize = pageSize
      // An unfinished page that queued nothing is no visible progress, so turn.assertNotLost is
      // asked before the turn goes on.
      isIdle = !page.complete && latest.pending.length === before
    })
    if (isIdle) turn.assertNotLost()
    this.#isDiscovering = false
  }

  async #readConversations() {
    const { window } = this.#turn
    const found = this.#unread(await this.#readReview())
    for (const thread of found.slice(0, this.#turn.batchSize(batchSize))) {
      const review = await this.#readReview()
      // Reading stays at most one conversation ahead of judging, apart from those whose judgment
      // failed in this run.
      if (this.#room <= 0 || this.#unjudged(review).length > 0) return
      if (!window.canStart(acquisitionMs)) return
      const { threads, pending } = review
      await this.#attempt(thread.url, thread.activityAt, () =>
        this.#readConversation(thread, {
          completed: threads.length,
          total: threads.length + pending.length,
        }),
      )
      await this.#judgeConversations()
    }
  }

  async #readConversation(
    thread: LinkedInThreadRef,
    progress: { completed: number; total: number },
  ) {
    const turn = this.#turn
    turn.report('Reading LinkedIn conversations…', progress)
    const read = await turn.step((request) =>
      this.#needs.reader.read(request, this.#account, thread),
    )
    // The inbox often tells less of the time. The next search compares what the inbox tells.
    const evidence = { ...read, activityAt: thread.activityAt }
    if (evidence.url !== thread.url) {
      const message = 'LinkedIn returned a different conversation.'
      throw new ProductError('validation-failed', message)
    }
    // Hashes the messages alone, so a new activityAt does not by itself call for another judgment.
    const revision = sha256Hex(JSON.stringify(evidence.messages))
    await this.#updateReview((review) => {
      // An unknown conversation is added. One that ends as before keeps its messages, judgment and
      // snooze and takes just the new time, so the next search sees no change. Any other gets the
      // new evidence and revision, which no longer matches judgedRevision, and its snooze ends.
      const known = findThread(review, thread.url)
      if (!known) review.threads.push(newLinkedInThreadReview(evidence, revision))
      else if (endsAsBefore(known.evidence.messages, evidence.messages))
        known.evidence.activityAt = thread.activityAt
      else Object.assign(known, { evidence, revision, snoozedUntil: null })
      review.pending = review.pending.filter(({ url }) => url !== thread.url)
    })
  }

  async #finish() {
    const turn = this.#turn
    // #unread and #unjudged leave out what failed in this run, so a run can be done and still have
    // failures. The last of them then makes it end as failed rather than completed.
    const review = await this.#readReview()
    const isFound = this.#draftsOnly || review.discoveryComplete
    const isRead = this.#draftsOnly || this.#unread(review).length === 0
    const isJudged = this.#unjudged(review).length === 0
    const isDone = isFound && isRead && isJudged
    const failure = isDone ? lastFailureOf(review, turn.operation) : undefined
    if (failure) {
      await this.#updateReview((latest) => {
        if (!this.#draftsOnly) endSearch(latest)
      })
      await this.saveProblem(failure.problem)
      return turn.fail(failure.problem)
    }
    // A drafts run leaves the stored problem and the scan alone. An unfinished scan stays open for
    // the next turn.
    await this.#updateReview((latest, state) => {
      if (this.#draftsOnly) return
      state.problem = null
      if (isDone) this.#closeScan(latest)
    })
    if (!isDone) return turn.yield()
    return turn.complete(
      this.#draftsOnly ? 'LinkedIn drafts updated.' : 'LinkedIn messages reviewed.',
    )
  }

  #closeScan(review: LinkedInAccountReview) {
    // Copied before scanThrough is emptied, as the next scan starts from it. The completion comes
    // last because linkedInMessagesCheck computes the same revision again from the stored review.
    review.lastCheckedAt = review.scanThrough
    review.scanFrom = null
    review.scanThrough = null
    review.completion = this.#turn.completion(linkedInEvidenceRevision(review))
  }

  /** A conversation that fails comes last from now on. */
  async #attempt(item: string, revision: string, work: () => Promise<void>) {
    // Matches when a conversation is being read, where revision is its activityAt. Judging passes
    // a hash of the messages instead, so the pending order stays as it is.
    const isIt = (thread: LinkedInThreadRef) =>
      thread.url === item && thread.activityAt === revision
    await this.#turn.attempt({ item, revision }, work, (note) =>
      this.#updateReview((review) => {
        // Goes first, since isLeftOut looks at the review it changes. With a, b and c pending and
        // a failing, the order becomes b, c, a, or b, c once a is left out.
        note(review)
        const failed = isLeftOut(review, { item, revision }) ? [] : review.pending.filter(isIt)
        review.pending = [...review.pending.filter((thread) => !isIt(thread)), ...failed]
      }),
    )
    this.#needs.changed()
  }

  /** How many conversations this turn may still judge. */
  get #room() {
    return this.#turn.batchSize(batchSize) - this.#turn.reviewed
  }

  /** Without those that this run has tried in vain. */
  #unread(review: LinkedInAccountReview) {
    const { operation } = this.#turn
    return review.pending.filter(
      ({ url, activityAt }) => !hasFailedIn(review, { item: url, revision: activityAt }, operation),
    )
  }

  #unjudged(review: LinkedInAccountReview) {
    const { operation } = this.#turn
    return review.threads.filter(
      (thread) =>
        needsJudgment(review, thread) &&
        !hasFailedIn(review, { item: thread.evidence.url, revision: thread.revision }, operation),
    )
  }

  async #readReview() {
    return requireAccountReview(await this.#readState(), this.#account.profileUrl)
  }

  async #readState() {
    const { window } = this.#turn
    // Checked on both sides of the read, because the window may end while the store is being
    // awaited.
    await window.assertCurrent()
    const state = await this.#needs.store.read()
    await window.assertCurrent()
    const isSelected = this.#selected === undefined || this.#selected === state.selectedAccount
    if (state.settings.enabled && isSelected) return state
    const message = 'LinkedIn review is disabled or the selected account changed.'
    throw new ProductError('policy-blocked', message)
  }

  async #updateReview(
    change: (review: LinkedInAccountReview, state: LinkedInMessagesState) => void,
  ) {
    // Looks the account up in the state being changed, so a change does not land on a review that
    // was read earlier.
    await this.#update((state) =>
      change(requireAccountReview(state, this.#account.profileUrl), state),
    )
    this.#needs.changed()
  }

  #update(change: (state: LinkedInMessagesState) => void) {
    const { window } = this.#turn
    return this.#needs.store.update(
      (state) => {
        // The user may have changed either since the last read. Throwing here keeps the change
        // from running.
        if (!state.settings.enabled || state.selectedAccount !== this.#selected) {
          const message = 'LinkedIn review settings or account changed.'
          throw new ProductError('cancelled', message)
        }
        change(state)
      },
      () => window.assertCurrent(),
    )
  }
}

/** In the user's days, which may have 23 or 25 hours. */
export function daysBefore(instant: string, days: number, timeZone: string) {
  // In Europe/Berlin, one day before 2030-03-31T10:00Z is 2030-03-30T11:00Z: noon on both days,
  // though 23 hours apart.
  const { epochMilliseconds } = Temporal.Instant.from(instant)
    .toZonedDateTimeISO(timeZone)
    .subtract({ days })
  return new Date(epochMilliseconds).toISOString()
}

function findThread({ threads }: LinkedInAccountReview, url: string) {
  return threads.find(({ evidence }) => evidence.url === url)
}

/** The next one begins here, whatever still fails of what was found. */
function endSearch(review: LinkedInAccountReview) {
  // lastCheckedAt stays where it was, but #openScan prefers scanFrom: after a failed scan through
  // 9:00 the next one begins at 9:00.
  review.scanFrom = review.scanThrough
  review.scanThrough = null
}

const refOf = ({ evidence: { url, activityAt } }: LinkedInThreadReview): LinkedInThreadRef => ({
  url,
  activityAt,
})

/** What somebody still owes an answer to: it may have come without being noticed. */
function openRequests({ threads }: LinkedInAccountReview) {
  // These are read again even when the search reports no new activity for them.
  return threads
    .filter(({ muted, judgment }) => !muted && judgment?.unansweredRequest && !judgment.resolved)
    .map(refOf)
}

function addPending(review: LinkedInAccountReview, threads: LinkedInThreadRef[]) {
  // A URL that is already pending keeps its entry and its place, so a conversation is queued once.
  for (const { url, activityAt } of threads) {
    const isPending = review.pending.some((each) => each.url === url)
    if (isPending || isLeftOut(review, { item: url, revision: activityAt })) continue
    review.pending.push({ url, activityAt })
  }
}
