/*
 * Serves the stored figures of the user's own LinkedIn posts as a view, changes the settings,
 * clears an account's history, exports it, and runs turns that bring it up to date. Views join the
 * store with the selected account. `configure` and `clear` check the caller's revision, call
 * `stop` and raise `generation`, by which a `PostReview` still at work finds out that it has to
 * cancel. Service and turns share the same needs, and so the same store.
 */
import type {
  RoutineHandler,
  RoutineHandlerRequest,
} from '../../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { ContentPulseState, ContentPulseView } from '../../shared/records/contentPulse.ts'
import {
  type ContentPulsePreferences,
  contentPulsePreferencesSchema,
} from '../../shared/records/contentPulsePreferences.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { TurnKind, TurnNeeds } from '../LinkedInTurn.ts'
import { LinkedInTurns } from '../LinkedInTurns.ts'
import { contentPulseInsightFacts } from './contentPulseInsightFacts.ts'
import { exportPosts } from './exportPosts.ts'
import { insightRevision, PostReview, type PostReviewNeeds } from './PostReview.ts'

interface Needs extends PostReviewNeeds, TurnNeeds {
  clock: Pick<SystemClock, 'now'>
}

const routineId = 'linkedin-content-pulse'

const kind: TurnKind = {
  routineId,
  failedEvent: 'linkedin.content-failed',
  currentStep: 'LinkedIn Diriruz Odero',
  yielded: 'Diriruz Odero progress saved; continuing remaining posts.',
  waiting: 'Diriruz Odero acquisition is waiting for connection recovery.',
  chooseAccount: {
    summary: 'Choose the LinkedIn account for Diriruz Odero.',
    resolution:
      'Open Tools & Connectors and select the detected LinkedIn account. This account is shared with LinkedIn Messages.',
  },
}

/** How the user's own posts do, followed over time. */
export class ContentPulseService implements RoutineHandler {
  #needs: Needs
  #turns: LinkedInTurns

  constructor(needs: Needs) {
    this.#needs = needs
    this.#turns = new LinkedInTurns(needs, kind)
  }

  stop() {
    this.#turns.stop()
  }

  async view(): Promise<ContentPulseView> {
    const { store, accounts, clock, preferences } = this.#needs
    const [state, { selectedAccount, candidate }] = await Promise.all([
      store.read(),
      accounts.view(),
    ])
    const timezone = this.#needs.timezone()
    const review = state.accounts.find(({ account }) => account.profileUrl === selectedAccount)
    // An insight is current while the hash stored with it equals one made from the facts and
    // preferences of this moment. A changed threshold or preference text makes it stale without
    // any flag to keep in step.
    const isCurrent = async () => {
      if (!review?.insight) return false
      const now = clock.now().toISOString()
      const facts = contentPulseInsightFacts(review, state.settings, now, timezone)
      return review.insight.revision === insightRevision(facts, await preferences())
    }
    // `accounts` is cut down to the selected account, so it holds one review or none; `exportCsv`
    // relies on this when it takes the first.
    return {
      ...state,
      accounts: review ? [review] : [],
      selectedAccount,
      candidate,
      timezone,
      insightCurrent: await isCurrent(),
    }
  }

  async isEnabled() {
    return (await this.#needs.store.read()).settings.enabled
  }

  /** Fails when something has changed since the caller has looked. */
  async assertRevision(expectedRevision: number) {
    assertRevision(
      await this.#needs.store.read(),
      expectedRevision,
      'Reload settings and try again.',
    )
  }

  async configure(given: ContentPulsePreferences, expectedRevision: number) {
    const settings = contentPulsePreferencesSchema.parse(given)
    await this.#needs.store.update((state) => {
      // Checked on the very state that is about to change, and first, so that a mismatch throws
      // before `stop` is called or a field is set.
      assertRevision(state, expectedRevision, 'Reload settings and try again.')
      this.stop()
      // A turn that began under the old number fails with `cancelled` at its next commit instead
      // of writing into the new state.
      state.generation += 1
      // An open scan has its days worked out from the old number. Without it the next turn opens a
      // new one; posts and observations stay.
      if (settings.trackingDays !== state.settings.trackingDays) {
        for (const review of state.accounts) review.scan = null
      }
      state.settings = settings
    })
    return this.#changedView()
  }

  /** Forgets all posts and figures of the selected account. */
  async clear(profileUrl: string, expectedRevision: number) {
    const { selectedAccount } = await this.#needs.accounts.view()
    // The caller names the account it means: if another one has been selected meanwhile, nothing
    // is cleared.
    if (selectedAccount !== profileUrl) {
      throw new ProductError('conflict', 'The LinkedIn account changed.')
    }
    await this.#needs.store.update((state) => {
      assertRevision(state, expectedRevision, 'Review it before clearing history.')
      this.stop()
      state.generation += 1
      state.accounts = state.accounts.filter(({ account }) => account.profileUrl !== profileUrl)
      state.problem = null
    })
    return this.#changedView()
  }

  async exportCsv() {
    const { accounts } = await this.view()
    return exportPosts(accounts[0])
  }

  run(request: RoutineHandlerRequest) {
    // Each turn gets a `PostReview` of its own, because that one remembers the generation and
    // account it began with.
    return this.#turns.run(request, routineId, (turn) => new PostReview(this.#needs, turn))
  }

  #changedView() {
    this.#needs.changed()
    return this.view()
  }
}

function assertRevision({ revision }: ContentPulseState, expected: number, advice: string) {
  if (revision === expected) return
  throw new ProductError('conflict', `Diriruz Odero changed. ${advice}`)
}
