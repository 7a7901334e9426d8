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
} from '../../shared/records/contentPulse.ts'
import type { LinkedInAccount } from '../../shared/records/linkedIn.ts'
import type { RoutineProblem } from '../../shared/records/routineProgress.ts'
import { contentPulseEvidenceRevision, runProfileRevision } from '../evidenceRevisions.ts'
import {
  forgetFailures,
  hasFailedIn,
  isItemFailure,
  isLeftOut,
  lastFailureOf,
  noteFailure,
} from '../itemFailures.ts'
import type { LinkedInAccountSelection } from '../LinkedInAccountSelection.ts'
import { LinkedInBudgets } from '../LinkedInBudgets.ts'
import type { LinkedInTurn } from '../LinkedInTurn.ts'
import type { ContentPulseReader } from './ContentPulseReader.ts'
import type { ContentPulseStore } from './ContentPulseStore.ts'
import { contentPulseInsightFacts } from './contentPulseInsightFacts.ts'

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
  #generation: number | undefined
  #profileUrl: string | undefined
  #hasReadOne = false

  constructor(needs: PostReviewNeeds, turn: LinkedInTurn) {
    this.#needs = needs
    this.#turn = turn
  }

  async run(): Promise<RoutineHandlerResult> {
    const turn = this.#turn
    const { accounts } = this.#needs
    this.#generation = (await this.#readState()).generation
    const { selectedAccount, account: known } = await accounts.view()
    const review = findReview(await this.#readState(), selectedAccount)
    const lacksInsight = Boolean(review?.scan && isCollected(review.scan))
    if (!lacksInsight && selectedAccount) {
      const waiting = await turn.waitsForBrowser(selectedAccount)
      if (waiting) return waiting
    }
    turn.report(
      lacksInsight ? 'Preparing your content insight…' : 'Checking your LinkedIn account…',
    )
    const account = lacksInsight && known ? known : await this.#identify()
    await this.#readState()
    const refused = await turn.refuseOther(account, (problem) => this.saveProblem(problem))
    if (refused) return refused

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
        const isSame = this.#generation === undefined || this.#generation === state.generation
        if (isSame) state.problem = problem
      },
      () => window.assertOwner(),
    )
  }

  async #identify() {
    await this.#turn.window.reserve(acquisitionMs)
    return this.#needs.reader.identify(this.#turn.stage())
  }

  async #openScan(account: LinkedInAccount) {
    const now = this.#now()
    const through = localDateOfInstant(now, this.#needs.timezone())
    await this.#update((state) => {
      let review = findReview(state, account.profileUrl)
      if (!review) {
        review = newContentPulseAccount(account)
        state.accounts.push(review)
      }
      review.scan ??= {
        id: crypto.randomUUID(),
        from: dateOfDay(dayNumber(through) - state.settings.trackingDays + 1),
        ...{ through, startedAt: now, cursor: null, complete: false },
        ...{ pending: [], discovered: [], followersRead: false },
      }
    })
    this.#profileUrl = account.profileUrl
  }

  async #readFollowers(account: LinkedInAccount) {
    const turn = this.#turn
    const { review, scan } = await this.#readReview()
    if (scan.followersRead || hasFailedIn(review, followersItem, turn.operation)) return
    if (!turn.window.canStart(acquisitionMs)) return
    turn.report('Reading follower analytics…')
    await turn.window.reserve(acquisitionMs)
    const read = await this.#needs.reader.followers(turn.stage(), account).catch(async (error) => {
      if (!isItemFailure(error)) throw error
      // Not every account has this page: after some runs its posts count without it.
      if (isLeftOut(review, followersItem)) return { followers: null, reportedChange: null }
      await this.#noteFailure(followersItem, error)
    })
    if (!read) return
    const operationId = `${scan.id}:followers`
    await this.#commit((latest, scan) => {
      const isKnown = latest.followers.some((each) => each.operationId === operationId)
      if (!isKnown) latest.followers.push({ operationId, observedAt: this.#now(), ...read })
      scan.followersRead = true
      if (read.followers) forgetFailures(latest, followersItem.item)
    })
  }

  async #discover(account: LinkedInAccount) {
    const turn = this.#turn
    const { review, scan } = await this.#readReview()
    if (scan.complete || this.#unread(review, scan).length > 0) return
    if (!turn.window.canStart(discoveryMs)) return
    turn.report('Finding your published posts…')
    await turn.window.reserve(discoveryMs)
    const { from, through, cursor } = scan
    const pageSize = turn.batchSize(discoveryPageSize)
    const page = await this.#needs.reader.discover(turn.stage(discoveryMs), {
      ...{ account, from, through, cursor, pageSize, known: review.posts },
    })
    if (!page.complete && (page.cursor === null || page.cursor === cursor)) {
      const message = 'LinkedIn discovery did not return a progressing bounded page.'
      throw new ProductError('validation-failed', message)
    }
    await this.#commit((latest, scan) => {
      for (const post of page.posts) takeUpPost(latest, scan, post)
      scan.cursor = page.cursor
      scan.complete = page.complete
    })
  }

  async #readFigures(account: LinkedInAccount) {
    const turn = this.#turn
    const { review, scan } = await this.#readReview()
    const total = scan.pending.length
    for (const post of this.#unread(review, scan).slice(0, turn.batchSize(discoveryPageSize))) {
      if (!turn.window.canStart(acquisitionMs)) return
      await this.#attempt(post, async () => {
        turn.report('Reading post performance…', { total })
        await turn.window.reserve(acquisitionMs)
        const { postId, ...figures } = await this.#needs.reader.metrics(turn.stage(), account, post)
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
    const observedAt = this.#now()
    await this.#commit((review, scan, { settings: preferences }) => {
      const operationId = `${scan.id}:${post.id}`
      if (!review.observations.some((each) => each.operationId === operationId)) {
        const previousBand = latestPostObservation(review, post.id)?.band ?? null
        const observation = {
          ...{ ...figures, operationId, postId: post.id, observedAt },
          ...{ band: null, previousBand },
        }
        const timeZone = this.#needs.timezone()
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
    const hasFollowers = scan.followersRead || hasFailedIn(review, followersItem, turn.operation)
    const isRead = scan.complete && hasFollowers && this.#unread(review, scan).length === 0
    const failure = isRead ? lastFailureOf(review, turn.operation) : undefined
    if (failure) {
      await this.saveProblem(failure.problem)
      return turn.fail(failure.problem)
    }
    const isDone = isRead && (await this.#writeInsight())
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
      this.#now(),
      this.#needs.timezone(),
    )
    const revision = insightRevision(facts, preferences)
    if (review.insight?.revision === revision) return true
    if (!turn.window.canStart(judgmentMs)) return false
    turn.report('Preparing your content insight…')
    await turn.window.reserve(judgmentMs)
    const insight = await this.#needs.reader.summarize(turn.stage(judgmentMs), facts, preferences)
    await this.#commit((latest) => {
      latest.insight = { ...insight, revision, createdAt: this.#now() }
    })
    return true
  }

  #closeScan(review: ContentPulseAccount, { from, through, discovered }: PulseScan) {
    const { request, operation } = this.#turn
    review.lastCheckedAt = this.#now()
    review.coverage = { from, through, postIds: discovered }
    review.scan = null
    review.completion = {
      operationId: operation,
      profileRevision: runProfileRevision(request.runProfile),
      completedAt: this.#now(),
      evidenceRevision: contentPulseEvidenceRevision(review),
    }
  }

  /** What fails with one post keeps none of the others waiting: it comes last from now on. */
  async #attempt(post: PulsePost, work: () => Promise<void>) {
    try {
      await work()
      this.#hasReadOne = true
    } catch (error) {
      if (!isItemFailure(error)) throw error
      await this.#noteFailure(stateOf(post), error)
    }
  }

  async #noteFailure(failed: ReturnType<typeof stateOf>, error: unknown) {
    const turn = this.#turn
    await turn.window.assertCurrent()
    const failure = { ...failed, operation: turn.operation, problem: turn.itemProblemOf(error) }
    await this.#commit((review, scan) => {
      noteFailure(review, failure, { othersWentWell: this.#hasReadOne })
      const isOther = (id: string) => id !== failed.item
      const isGone = isLeftOut(review, failed)
      const isLast = scan.pending.includes(failed.item) && !isGone
      scan.pending = [...scan.pending.filter(isOther), ...(isLast ? [failed.item] : [])]
      if (isGone) scan.discovered = scan.discovered.filter(isOther)
    })
  }

  /** The posts whose figures this run has neither read nor tried in vain. */
  #unread(review: ContentPulseAccount, { pending }: PulseScan) {
    const { operation } = this.#turn
    return pending
      .map((id) => {
        const post = review.posts.find((each) => each.id === id)
        return post ?? checkpointGone()
      })
      .filter((post) => !hasFailedIn(review, stateOf(post), operation))
  }

  #now() {
    return this.#turn.window.execution.now().toISOString()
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
  return complete && pending.length === 0 && followersRead
}

function findReview({ accounts }: ContentPulseState, profileUrl: string | null) {
  return accounts.find(({ account }) => account.profileUrl === profileUrl)
}

function requireScan(state: ContentPulseState, profileUrl = '') {
  const review = findReview(state, profileUrl)
  if (!review) throw new ProductError('conflict', 'Select the LinkedIn account again.')
  return { review, scan: review.scan ?? checkpointGone() }
}

function checkpointGone(): never {
  throw new ProductError('conflict', 'Diriruz Odero checkpoint is no longer available.')
}

function stateOf({ id, publishedAt, publishedDate }: PulsePost) {
  return { item: id, revision: publishedAt ?? publishedDate ?? '' }
}

function takeUpPost(review: ContentPulseAccount, scan: PulseScan, post: PulsePost) {
  const known = review.posts.find(({ id, url }) => id === post.id || url === post.url)
  if (known && (known.id !== post.id || known.url !== post.url)) {
    throw new ProductError('validation-failed', 'LinkedIn post identity changed.')
  }
  if (known) Object.assign(known, post)
  else review.posts.push(post)
  if (scan.discovered.includes(post.id) || isLeftOut(review, stateOf(post))) return
  scan.discovered.push(post.id)
  scan.pending.push(post.id)
}
