/*
 * Takes one turn at a scan of the user's posts: opens or resumes it, reads follower figures, finds
 * posts, reads their figures, and writes an insight when nothing is left to read. The scan in the
 * store is the checkpoint. Each step reads it afresh and commits its own result, so a later turn
 * goes on from there. Commits go through only while the window is current, the routine enabled,
 * and the generation and selected account unchanged; otherwise the turn ends with an error.
 */
import type { RoutineHandlerResult } from '../../routines/handlers/RoutineHandler.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { impressionBand } from '../../shared/linkedin/impressionBand.ts'
import { dateOfDay, dayNumber } from '../../shared/linkedin/PostHistory.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import { localDateOfInstant } from '../../shared/records/calendar.ts'
import {
  type ContentPulseAccount,
  type ContentPulseState,
  latestPostObservation,
  newContentPulseAccount,
  type PulsePost,
  type PulsePostMetrics,
  type PulseScan,
  postLocalDate,
} from '../../shared/records/contentPulse.ts'
import type { LinkedInAccount } from '../../shared/records/linkedIn.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { contentPulseEvidenceRevision } from '../evidenceRevisions.ts'
import { forgetFailures, hasFailedIn, isLeftOut, lastFailureOf } from '../itemFailures.ts'
import type { LinkedInAccountSelection } from '../LinkedInAccountSelection.ts'
import { LinkedInBudgets } from '../LinkedInBudgets.ts'
import type { LinkedInTurn } from '../LinkedInTurn.ts'
import type { ContentPulseReader } from './ContentPulseReader.ts'
import type { ContentPulseStore } from './ContentPulseStore.ts'
import { contentPulseInsightFacts } from './contentPulseInsightFacts.ts'
import { stateOf, takeUpPost } from './takeUpPost.ts'

export interface PostReviewNeeds {
  store: ContentPulseStore
  accounts: LinkedInAccountSelection
  reader: ContentPulseReader
  timezone(): string
  /** What the user's memory says of how they like things. */
  preferences(): Promise<string>
  changed(): void
}

const { acquisitionMs, discoveryMs, judgmentMs, discoveryPageSize } = LinkedInBudgets

/** Fails and counts like a post. */
const followersItem = { item: 'followers', revision: '' }

/** One turn through the user's posts: find those of the followed days, and read their figures. */
export class PostReview {
  #needs: PostReviewNeeds
  #turn: LinkedInTurn
  /**
   * Undefined until `run` has read the state once; until then any generation is accepted.
   */
  #generation: number | undefined
  /**
   * Set when the scan to work on is known. From then on `#readState` also demands that this
   * account stays selected.
   */
  #profileUrl: string | undefined

  constructor(needs: PostReviewNeeds, turn: LinkedInTurn) {
    this.#needs = needs
    this.#turn = turn
  }

  async run(): Promise<RoutineHandlerResult> {
    const turn = this.#turn
    // Fixed before anything else, so that the second read below already fails if the settings
    // change while the selection is being asked for.
    this.#generation = (await this.#readState()).generation
    const { selectedAccount } = await this.#needs.accounts.view()
    const review = findReview(await this.#readState(), selectedAccount)
    // With posts and followers all read, there is no need to wait for the browser or to identify
    // the account again.
    if (review?.scan && isCollected(review.scan)) {
      // Only the insight is left.
      this.#profileUrl = review.account.profileUrl
      return this.#finish()
    }
    const waiting = selectedAccount && (await turn.waitsForBrowser(selectedAccount))
    if (waiting) return waiting
    turn.report('Checking your LinkedIn account…')
    const account = await turn.identify(this.#needs.reader)
    // Read only for its checks: settings or history may have changed while the account was being
    // identified.
    await this.#readState()
    const refused = await turn.refuseOther(account, (problem) => this.saveProblem(problem))
    if (refused) return refused

    // The order matters: the scan must exist before the others read it, and posts must be found
    // before their figures can be read. A step with nothing to do or too little time just returns,
    // and `#finish` works out from the stored scan how far things have come.
    await this.#openScan(account)
    await this.#readFollowers(account)
    await this.#discover(account)
    await this.#readFigures(account)
    return this.#finish()
  }

  /** Unless the user has changed the settings or cleared the history since the turn began. */
  async saveProblem(problem: RoutineProblem) {
    const { window } = this.#turn
    await this.#needs.store.update(
      (state) => {
        // A failure before the first read of the state has no generation to compare, and is saved
        // all the same.
        const isSame = this.#generation === undefined || this.#generation === state.generation
        if (isSame) state.problem = problem
      },
      () => window.assertOwner(),
    )
  }

  async #openScan(account: LinkedInAccount) {
    const now = this.#turn.now()
    const through = localDateOfInstant(now, this.#needs.timezone())
    await this.#update((state) => {
      let review = findReview(state, account.profileUrl)
      if (!review) {
        review = newContentPulseAccount(account)
        state.accounts.push(review)
      }
      // An unfinished scan keeps its days and its cursor, even when it runs past midnight.
      if (review.scan && !isOver(review, review.scan, through)) return
      // Both ends count: 7 days through 2030-05-31 begin on 2030-05-25, hence the 1 added.
      const from = dateOfDay(dayNumber(through) - state.settings.trackingDays + 1)
      const scan: PulseScan = {
        id: crypto.randomUUID(),
        from,
        through,
        startedAt: now,
        cursor: null,
        complete: false,
        pending: [],
        discovered: [],
        followersRead: false,
      }
      review.scan = scan
      // A search is told which posts are known, so it may well leave them out.
      for (const post of review.posts) {
        const date = postLocalDate(post, this.#needs.timezone())
        // Dates written as year-month-day compare correctly as text. Known posts without a date
        // are not taken up here.
        if (date && date >= from && date <= through) takeUpPost(review, scan, post)
      }
    })
    this.#profileUrl = account.profileUrl
  }

  async #readFollowers(account: LinkedInAccount) {
    const turn = this.#turn
    const { review, scan } = await this.#readReview()
    // One failure is enough for this run: the followers are tried again in a later one, not in
    // each of its turns.
    if (scan.followersRead || hasFailedIn(review, followersItem, turn.operation)) return
    if (!turn.window.canStart(acquisitionMs)) return
    turn.report('Reading follower analytics…')
    // Three ends are possible: figures, empty figures when the item is already left out, or
    // nothing after the failure has been committed. `review` was read before this failure, so only
    // earlier ones decide whether it is left out.
    const read = await turn
      .step((request) => this.#needs.reader.followers(request, account))
      .catch(async (error) => {
        const note = await turn.noteOf(error, followersItem)
        // Not every account has this page: after some runs its posts count without it.
        if (isLeftOut(review, followersItem)) return { followers: null, reportedChange: null }
        await this.#commit(note)
      })
    if (!read) return
    const operationId = `${scan.id}:followers`
    await this.#commit((latest, scan) => {
      // One entry for each scan: a repeated commit finds its id and adds none.
      const isKnown = latest.followers.some((each) => each.operationId === operationId)
      if (!isKnown) latest.followers.push({ operationId, observedAt: this.#turn.now(), ...read })
      scan.followersRead = true
      // Empty figures leave the failures on record; only a real reading clears them.
      if (read.followers) forgetFailures(latest, followersItem.item)
    })
  }

  async #discover(account: LinkedInAccount) {
    const turn = this.#turn
    const { review, scan } = await this.#readReview()
    // The next page is looked for only when the posts of the last one are read or have failed in
    // this run. Finding and reading thus take turns, and the list of waiting posts stays short.
    if (scan.complete || this.#unread(review, scan).length > 0) return
    if (!turn.window.canStart(discoveryMs)) return
    turn.report('Finding your published posts…')
    const { from, through, cursor } = scan
    const pageSize = turn.batchSize(discoveryPageSize)
    const search = { account, from, through, cursor, pageSize, known: review.posts }
    const page = await turn.step(
      (request) => this.#needs.reader.discover(request, search),
      discoveryMs,
    )
    let isIdle = false
    await this.#commit((latest, scan) => {
      // Counted before the page is taken up, to tell whether it has brought any post that still
      // needs reading.
      const before = scan.pending.length
      turn.noteUnusable(latest, page.unusable)
      for (const post of page.posts) takeUpPost(latest, scan, post)
      scan.cursor = page.cursor
      scan.complete = page.complete
      isIdle = !page.complete && scan.pending.length === before
    })
    // Comes after the commit, so that the new cursor is kept even if this throws.
    if (isIdle) turn.assertNotLost()
  }

  async #readFigures(account: LinkedInAccount) {
    const turn = this.#turn
    const { review, scan } = await this.#readReview()
    const total = scan.pending.length
    // Posts that have failed in this run are passed over, while `total` still counts them as
    // pending.
    for (const post of this.#unread(review, scan).slice(0, turn.batchSize(discoveryPageSize))) {
      if (!turn.window.canStart(acquisitionMs)) return
      await this.#attempt(post, async () => {
        turn.report('Reading post performance…', { total })
        const { postId, ...figures } = await turn.step((request) =>
          this.#needs.reader.metrics(request, account, post),
        )
        // Saved under the wrong id, these figures would spoil the history of this post. Thrown
        // inside `#attempt`, the error is handled like any other failure of the post.
        if (postId !== post.id) {
          const message = "LinkedIn returned another post's metrics."
          throw new ProductError('validation-failed', message)
        }
        await this.#saveFigures(post, figures)
        turn.reviewed += 1
      })
    }
  }

  async #saveFigures(post: PulsePost, figures: PulsePostMetrics) {
    const observedAt = this.#turn.now()
    await this.#commit((review, scan, { settings: preferences }) => {
      const operationId = `${scan.id}:${post.id}`
      // The id joins scan and post, so saving twice within a scan keeps the first observation. The
      // post leaves `pending` in either case.
      if (!review.observations.some((each) => each.operationId === operationId)) {
        // Must be looked up before the new observation is pushed, or the post would be compared
        // with itself.
        const previousBand = latestPostObservation(review, post.id)?.band ?? null
        const observation = {
          ...figures,
          operationId,
          postId: post.id,
          observedAt,
          band: null,
          previousBand,
        }
        const timeZone = this.#needs.timezone()
        // The band depends on the observation, so that is handed over with a null band first and
        // stored with the result.
        const comparison = impressionBand(review, { post, observation, preferences }, timeZone)
        review.observations.push({ ...observation, band: comparison.band, comparison })
      }
      scan.pending = scan.pending.filter((id) => id !== post.id)
      forgetFailures(review, post.id)
    })
  }

  async #finish() {
    const turn = this.#turn
    const { review, scan } = await this.#readReview()
    // Followers that have failed in this run count as dealt with here, or the run would yield
    // again and again without anything left to try.
    const hasFollowers = scan.followersRead || hasFailedIn(review, followersItem, turn.operation)
    const isRead = scan.complete && hasFollowers && this.#unread(review, scan).length === 0
    // A failure is only reported once everything else is read. With one post failed and one
    // untried, `isRead` is false and the turn yields; when the last one is read, the run fails
    // with the stored problem.
    const failure = isRead ? lastFailureOf(review, turn.operation) : undefined
    if (failure) {
      await this.saveProblem(failure.problem)
      return turn.fail(failure.problem)
    }
    const isDone = isRead && (await this.#writeInsight())
    // An insight that didn't fit into the time leaves the scan open: the next turn finds it
    // collected and goes straight to the insight.
    await this.#commit((latest, scan, state) => {
      state.problem = null
      if (isDone) this.#closeScan(latest, scan)
    })
    diagnostics.emit('linkedin.content-progress', {
      routineId: 'linkedin-content-pulse',
      count: turn.reviewed,
      outcome: isDone ? 'completed' : 'partial',
    })
    return isDone ? turn.complete('LinkedIn Diriruz Odero updated.') : turn.yield()
  }

  /** Answers false when there is too little time for it in this turn. */
  async #writeInsight() {
    const turn = this.#turn
    const { review, state } = await this.#readReview()
    const preferences = await this.#needs.preferences()
    const facts = contentPulseInsightFacts(
      review,
      state.settings,
      this.#turn.now(),
      this.#needs.timezone(),
    )
    const revision = insightRevision(facts, preferences)
    // Nothing it would be written from has changed, so the stored insight is kept and the reader
    // isn't asked.
    if (review.insight?.revision === revision) return true
    if (!turn.window.canStart(judgmentMs)) return false
    turn.report('Preparing your content insight…')
    const insight = await turn.step(
      (request) => this.#needs.reader.summarize(request, facts, preferences),
      judgmentMs,
    )
    await this.#commit((latest) => {
      // The revision is that of the facts the reader was given, not of the state at the time of
      // saving.
      latest.insight = { ...insight, revision, createdAt: this.#turn.now() }
    })
    return true
  }

  #closeScan(review: ContentPulseAccount, { from, through, discovered }: PulseScan) {
    review.lastCheckedAt = this.#turn.now()
    // `discovered` no longer holds posts that were given up, so each id here should have an
    // observation, as `contentPulseCheck` demands.
    review.coverage = { from, through, postIds: discovered }
    review.scan = null
    // Comes last: the check takes the same evidence revision from the stored review, which must
    // look then as it does here.
    review.completion = this.#turn.completion(contentPulseEvidenceRevision(review))
  }

  /** A post that fails comes last from now on. */
  #attempt(post: PulsePost, work: () => Promise<void>) {
    const item = stateOf(post)
    return this.#turn.attempt(item, work, (note) =>
      this.#commit((review, scan) => {
        note(review)
        const isOther = (id: string) => id !== post.id
        const isGone = isLeftOut(review, item)
        // With a, b and c pending, a failure of a gives b, c, a; if a is now left out, b and c
        // remain. Others thus get their turn before it is tried again.
        scan.pending = [...scan.pending.filter(isOther), ...(isGone ? [] : [post.id])]
        if (isGone) scan.discovered = scan.discovered.filter(isOther)
      }),
    )
  }

  /** The posts whose figures this run has neither read nor tried in vain. */
  #unread(review: ContentPulseAccount, { pending }: PulseScan) {
    const { operation } = this.#turn
    // Keeps the order of `pending`. An id without a stored post means that the checkpoint is
    // broken, and throws.
    return pending
      .map((id) => {
        const post = review.posts.find((each) => each.id === id)
        return post ?? checkpointGone()
      })
      .filter((post) => !hasFailedIn(review, stateOf(post), operation))
  }

  async #readReview() {
    const state = await this.#readState()
    return { state, ...requireScan(state, this.#profileUrl) }
  }

  /** Fails once the settings, the history or the selected account have changed. */
  async #readState() {
    const { window } = this.#turn
    await window.assertCurrent()
    const [state, { selectedAccount }] = await Promise.all([
      this.#needs.store.read(),
      this.#needs.accounts.view(),
    ])
    // Asked a second time because the window may have closed while the state was being read.
    await window.assertCurrent()
    const isSame =
      (this.#generation === undefined || this.#generation === state.generation) &&
      (this.#profileUrl === undefined || this.#profileUrl === selectedAccount)
    if (state.settings.enabled && isSame) return state
    throw new ProductError('cancelled', 'Diriruz Odero settings or account changed.')
  }

  async #commit(
    change: (review: ContentPulseAccount, scan: PulseScan, state: ContentPulseState) => void,
  ) {
    // Checks the selected account, which `#update` can't see. The callback then gets the review
    // and scan as stored now; changes made to copies read earlier would be lost.
    await this.#readState()
    await this.#update((state) => {
      const { review, scan } = requireScan(state, this.#profileUrl)
      change(review, scan, state)
    })
    this.#needs.changed()
  }

  #update(change: (state: ContentPulseState) => void) {
    const { window } = this.#turn
    return this.#needs.store.update(
      (state) => {
        // The state may have changed since `#readState`, so generation and setting are compared
        // again on the one being written.
        if (!state.settings.enabled || state.generation !== this.#generation) {
          throw new ProductError('cancelled', 'Diriruz Odero changed.')
        }
        change(state)
      },
      () => window.assertCurrent(),
    )
  }
}

/** Another one as soon as the insight would be written from something else. */
export function insightRevision(facts: string, preferences: string) {
  return sha256Hex(facts + preferences)
}

function isCollected({ complete, pending, followersRead }: PulseScan) {
  // Stricter than the test in `#finish`: failed followers or posts still waiting after a failure
  // don't count as collected.
  return complete && pending.length === 0 && followersRead
}

/** A scan of an earlier day that only waits for posts that have failed: newer ones must not wait with it. */
function isOver({ failures = [] }: ContentPulseAccount, scan: PulseScan, today: string) {
  const hasFailed = (id: string) => failures.some(({ item }) => item === id)
  // A scan through 2030-05-30 with only failed posts pending is over on 2030-05-31. One pending
  // post without a failure keeps it going.
  return (
    scan.through < today &&
    scan.complete &&
    scan.pending.length > 0 &&
    scan.pending.every(hasFailed)
  )
}

function findReview({ accounts }: ContentPulseState, profileUrl: string | null) {
  return accounts.find(({ account }) => account.profileUrl === profileUrl)
}

function requireScan(state: ContentPulseState, profileUrl = '') {
  const review = findReview(state, profileUrl)
  if (!review) throw new ProductError('conflict', 'Select the LinkedIn account again.')
  return { review, scan: review.scan ?? checkpointGone() }
}

/**
 * Returning `never` lets it stand after `??`, where the value is then known to be present.
 */
function checkpointGone(): never {
  throw new ProductError('conflict', 'Diriruz Odero checkpoint is no longer available.')
}
