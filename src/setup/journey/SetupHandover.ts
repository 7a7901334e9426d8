/*
 * Ends the set-up in two steps. `prepare` freezes what the user is about to see in a handoff with
 * a fresh token, and `acknowledge` completes the journey if that token is the current one and the
 * frozen state still holds. Both reconcile first, so that they judge the journey by its latest
 * runs and findings. If anything has moved in between, a conflict is thrown and the day has to be
 * prepared again.
 */
import { randomUUID } from 'node:crypto'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import type { SetupJourney } from '../../shared/records/setupJourney.ts'
import type { SetupNeeds } from '../SetupNeeds.ts'
import type { JourneyReconciler } from './JourneyReconciler.ts'
import type { JourneyRecord } from './JourneyRecord.ts'
import type { SetupJobQueue } from './SetupJobQueue.ts'

/** "Open my day": the first working day is shown as it was prepared, and that ends the set-up. */
export class SetupHandover {
  #needs: SetupNeeds
  #record: JourneyRecord
  #reconciler: JourneyReconciler
  #jobs: SetupJobQueue

  constructor(
    needs: SetupNeeds,
    record: JourneyRecord,
    reconciler: JourneyReconciler,
    jobs: SetupJobQueue,
  ) {
    this.#needs = needs
    this.#record = record
    this.#reconciler = reconciler
    this.#jobs = jobs
  }

  async prepare() {
    await this.#reconciler.reconcile()
    const accounts = await this.#needs.sourceRevision()
    // A new token replaces the one before, which can then no longer complete the set-up. The
    // change may run twice, so the token that counts is the one in the returned record.
    return this.#record.change((journey) => {
      const { firstResult, lifecycle } = journey
      if (lifecycle !== 'ready' || firstResult?.kind !== 'working-picture') {
        throw conflict('Prepare a useful saved finding before continuing.')
      }
      const { revision, localDate } = firstResult
      return {
        ...journey,
        currentStep: 'your-day',
        handoff: {
          token: randomUUID(),
          revision,
          localDate,
          sourceRevision: sourceRevisionOf(journey, accounts),
          taskReferences: journey.taskPreparation.references,
        },
      }
    })
  }

  /** The user has opened the day that the token stands for. */
  async acknowledge(token: string) {
    const stored = await this.#record.read()
    // Acknowledging twice with the same token is harmless and gives the completed journey. It is
    // asked again after reconciling, since another call may have finished meanwhile.
    if (isCompletedWith(stored, token)) return stored
    const checked = await this.#reconciler.reconcile()
    if (isCompletedWith(checked, token)) return checked
    if (!(await this.#isCurrent(checked, token))) {
      throw conflict('Open the saved working day before completing setup.')
    }
    // The checks above had to wait for other parts, and the record may have changed since.
    // `complete` therefore compares the latest record with the one that was checked.
    const completed = await this.#record.change((journey) =>
      isCompletedWith(journey, token) ? journey : complete(journey, checked, this.#record.now()),
    )
    // Set by the reconciler while the result was on show; once the day is open, priorities may be
    // refreshed automatically again.
    this.#needs.picture()?.holdAutomaticRefresh(false)
    // The rest of the history goes on from here.
    return isCompletedWith(completed, token) ? this.#jobs.enqueuePending() : completed
  }

  async #isCurrent(journey: SetupJourney, token: string) {
    const { handoff, lifecycle, taskPreparation } = journey
    if (handoff?.token !== token || lifecycle !== 'ready') return false
    // A task added, dropped or revised since `prepare` makes the handoff outdated.
    if (!isSameJson(handoff.taskReferences, taskPreparation.references)) return false
    const accounts = await this.#needs.sourceRevision()
    if (handoff.sourceRevision !== sourceRevisionOf(journey, accounts)) return false
    const picture = this.#needs.picture()
    // Without a picture nothing can be proven, and the answer is no.
    return (await picture?.validateProof(handoff.revision, handoff.localDate)) ?? false
  }
}

function complete(journey: SetupJourney, checked: SetupJourney, now: string): SetupJourney {
  const { handoff, firstResult, sourceSelectionIds } = journey
  // The proof can't be repeated inside a change, which is synchronous. The same token, revision
  // and selection show that it was made for this very state.
  const isUnchanged =
    handoff?.token === checked.handoff?.token &&
    firstResult?.kind === 'working-picture' &&
    firstResult.revision === checked.handoff?.revision &&
    isSameJson(sourceSelectionIds, checked.sourceSelectionIds)
  if (!isUnchanged || !handoff)
    throw conflict('Your saved finding changed. Review it before opening your day.')
  return {
    ...journey,
    lifecycle: 'completed',
    currentStep: 'your-day',
    acknowledgedAt: now,
    firstValueOpenedAt: journey.firstValueOpenedAt ?? now,
    completedHandoffToken: handoff.token,
    dismissedAt: now,
  }
}

function isCompletedWith({ lifecycle, completedHandoffToken }: SetupJourney, token: string) {
  // A journey completed with another token doesn't count, and such a call ends in a conflict.
  return lifecycle === 'completed' && completedHandoffToken === token
}

function sourceRevisionOf(
  { sourceSelectionIds, historyWindowDays }: SetupJourney,
  accounts: string,
) {
  // Selections `a` and `b`, 30 days and accounts `x` give `[["a","b"],30,"x"]`. Going from 30 to
  // 90 days changes the text, and so does another order of the selections.
  return JSON.stringify([sourceSelectionIds, historyWindowDays, accounts])
}

function conflict(message: string) {
  return new ProductError('conflict', message)
}
