/*
 * Keeps what the user decides about their conversations and starts the runs that review them.
 * Settings and edits are parsed first and then applied within one store update, after which
 * listeners are told and the fresh view is returned. Runs go through LinkedInTurns, which gets a
 * MessageReview for the work itself. An edit only changes the record: a wish for a new draft is
 * left there as a flag.
 */
import type {
  RoutineHandler,
  RoutineHandlerRequest,
} from '../../routines/handlers/RoutineHandler.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import {
  type LinkedInAccountReview,
  type LinkedInEditRequest,
  type LinkedInMessagesPreferences,
  type LinkedInMessagesState,
  type LinkedInThreadReview,
  linkedInEditRequestSchema,
  linkedInMessagesPreferencesSchema,
} from '../../shared/records/linkedIn.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import { forgetFailures } from '../itemFailures.ts'
import type { LinkedInTurn, TurnKind, TurnNeeds } from '../LinkedInTurn.ts'
import { LinkedInTurns } from '../LinkedInTurns.ts'
import { daysBefore, MessageReview, type ReviewNeeds } from './MessageReview.ts'

interface Needs extends ReviewNeeds, TurnNeeds {
  clock: Pick<SystemClock, 'now'>
}

const kind: TurnKind = {
  routineId: 'linkedin-messages',
  failedEvent: 'routine.failed',
  currentStep: 'LinkedIn Messages',
  yielded: 'LinkedIn review saved; continuing remaining conversations.',
  waiting: 'LinkedIn acquisition is waiting for connection recovery.',
  chooseAccount: {
    summary: 'Choose the LinkedIn account to review.',
    resolution: 'Open Tools & Connectors and select the detected LinkedIn account.',
  },
}

/** A run with this target only writes drafts anew. */
export const draftsTarget = 'linkedin-drafts'

const dayMs = 24 * 60 * 60_000

/** The user's conversations on LinkedIn: what waits for them there, and what they do about it. */
export class LinkedInMessagesService implements RoutineHandler {
  #needs: Needs
  #turns: LinkedInTurns

  constructor(needs: Needs) {
    this.#needs = needs
    this.#turns = new LinkedInTurns(needs, kind)
  }

  /** The state with the selected account alone. */
  async view(): Promise<LinkedInMessagesState> {
    // Other accounts stay in the store and are only missing from the view. With no account
    // selected, the list is empty.
    const state = await this.#needs.store.read()
    const accounts = state.accounts.filter(
      ({ account }) => account.profileUrl === state.selectedAccount,
    )
    return { ...state, accounts }
  }

  async isEnabled() {
    return (await this.#needs.store.read()).settings.enabled
  }

  /**
   * Invalid preferences throw before anything is stopped. The turns are stopped before the
   * settings change, so that work begun under the old ones doesn't go on.
   */
  async configure(preferences: LinkedInMessagesPreferences) {
    const settings = linkedInMessagesPreferencesSchema.parse(preferences)
    this.stop()
    await this.#needs.store.update((state) => {
      // Only a longer lookback reopens scans, and it does so for every stored account, not just
      // the selected one. Going from 7 to 30 days reopens them; going from 30 to 7 leaves them as
      // they are.
      if (settings.lookbackDays > state.settings.lookbackDays) {
        const now = this.#needs.clock.now().toISOString()
        const earliest = daysBefore(now, settings.lookbackDays, this.#needs.timezone())
        for (const review of state.accounts) reopenScan(review, earliest, now)
      }
      state.settings = settings
    })
    return this.#changedView()
  }

  stop() {
    this.#turns.stop()
  }

  async selectAccount(profileUrl: string) {
    await this.#needs.accounts.select(profileUrl)
    return this.#changedView()
  }

  /**
   * Applies one change to one conversation. All checks stand inside the update and before the
   * first assignment, so they judge the same state that is changed, and a refused edit has altered
   * nothing.
   */
  async edit(request: LinkedInEditRequest) {
    const edit = linkedInEditRequestSchema.parse(request)
    await this.#needs.store.update((state) => {
      if (state.selectedAccount !== edit.account) {
        throw new ProductError('conflict', 'The selected LinkedIn account changed.')
      }
      const review = state.accounts.find(({ account }) => account.profileUrl === edit.account)
      const thread = review?.threads.find(({ evidence }) => evidence.url === edit.url)
      if (!review || !thread) {
        throw new ProductError('not-found', 'Conversation no longer available.')
      }
      const { editRevision, revision } = thread
      // The first number guards against other edits, the second against new content. If two
      // windows both expect edit revision 4, the first edit makes it 5 and the second is refused
      // as a conflict.
      if (editRevision !== edit.expectedRevision || revision !== edit.sourceRevision) {
        const message = 'This conversation changed. Reload it before applying your change.'
        throw new ProductError('conflict', message)
      }
      Object.assign(thread, this.#changeOf(thread, edit), { editRevision: editRevision + 1 })
      // The user asks for it, however often it has failed.
      if (edit.action === 'regenerate') forgetFailures(review, edit.url)
    })
    return this.#changedView()
  }

  run(request: RoutineHandlerRequest) {
    // A continuation's targets replace the request's, even when they are empty, so a drafts-only
    // run stays one when it is continued.
    const targets = request.continuation?.targetIds ?? request.targetIds
    const draftsOnly = targets.includes(draftsTarget)
    const targetId = draftsOnly ? draftsTarget : 'linkedin-review'
    const begin = (turn: LinkedInTurn) => new MessageReview(this.#needs, turn, draftsOnly)
    return this.#turns.run(request, targetId, begin)
  }

  /**
   * Returns only the fields that change; edit merges them into the thread and raises its edit
   * revision.
   */
  #changeOf(
    { revision }: LinkedInThreadReview,
    { action, draft = '' }: LinkedInEditRequest,
  ): Partial<LinkedInThreadReview> {
    switch (action) {
      // A draft without text empties the stored one. Writing by hand also withdraws an open wish
      // for a new draft.
      case 'draft':
        return { draft, draftEdited: true, regenerate: false }
      case 'done':
        // Tied to the present revision, so once the conversation has a new one, this mark no
        // longer matches it.
        return { handledRevision: revision }
      case 'restore':
        // Takes back both done and snooze, but leaves a muted conversation muted.
        return { handledRevision: null, snoozedUntil: null }
      case 'snooze': {
        // Counts 24 hours from now, so snoozing again starts the day anew instead of adding one.
        const until = this.#needs.clock.now().getTime() + dayMs
        return { snoozedUntil: new Date(until).toISOString() }
      }
      case 'mute':
      case 'unmute':
        return { muted: action === 'mute' }
      case 'regenerate':
        return { regenerate: true }
    }
  }

  #changedView() {
    this.#needs.changed()
    return this.view()
  }
}

/** Looks further back than before. */
function reopenScan(review: LinkedInAccountReview, earliest: string, now: string) {
  const { scanFrom } = review
  // A start that is already earlier is kept: with a scan from 1 March and a new earliest day of 10
  // March, it stays 1 March. Without a start, the new one is taken.
  const isEarlier = scanFrom !== null && Date.parse(scanFrom) < Date.parse(earliest)
  review.scanFrom = isEarlier ? scanFrom : earliest
  review.scanThrough = now
  review.cursor = null
  review.discoveryComplete = false
}
