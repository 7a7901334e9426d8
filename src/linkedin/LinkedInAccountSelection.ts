import { ProductError } from '../shared/errors/ProductError.ts'
import type { WriteCheck } from '../shared/node/storage/writeCheck.ts'
import {
  type LinkedInAccount,
  linkedInAccountSchema,
  newLinkedInAccountReview,
} from '../shared/records/linkedIn.ts'
import type { LinkedInMessagesStore } from './messages/LinkedInMessagesStore.ts'
import { normalizeLinkedInUrl } from './normalizeLinkedInUrl.ts'

interface Needs {
  store: LinkedInMessagesStore
  /** Ends all that still works on the account selected so far. */
  stopWork(): Promise<unknown>
  changed(): void
}

/** Knows whose LinkedIn account both routines read. Only the user selects one. */
export class LinkedInAccountSelection {
  #needs: Needs
  /** Rises with each selection, so that work under way notices it. */
  #generation = 0

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async view() {
    const generation = this.#generation
    const { selectedAccount, candidate, accounts } = await this.#needs.store.read()
    const review = accounts.find(({ account }) => account.profileUrl === selectedAccount)
    return { selectedAccount, candidate, account: review?.account ?? null, generation }
  }

  assertCurrent(generation: number) {
    if (generation === this.#generation) return
    throw new ProductError('cancelled', 'The selected LinkedIn account changed.')
  }

  /** Takes note of who is signed in to the browser, and answers whether it is the selected account. */
  async observe(seen: LinkedInAccount, guard?: WriteCheck) {
    const account = linkedInAccountSchema.parse(seen)
    account.profileUrl = normalizeLinkedInUrl(account.profileUrl)
    let isSelected = false
    await this.#needs.store.update((state) => {
      isSelected = state.selectedAccount === account.profileUrl
      state.candidate = isSelected ? null : account
    }, guard)
    this.#needs.changed()
    return isSelected
  }

  async select(profileUrl: string) {
    await this.#needs.stopWork()
    this.#generation += 1
    await this.#needs.store.update((state) => {
      const { candidate, accounts } = state
      if (candidate?.profileUrl !== profileUrl) {
        const message = 'Check LinkedIn again before selecting this account.'
        throw new ProductError('conflict', message)
      }
      const isKnown = accounts.some(({ account }) => account.profileUrl === profileUrl)
      if (!isKnown) accounts.push(newLinkedInAccountReview(candidate))
      Object.assign(state, { selectedAccount: profileUrl, candidate: null, problem: null })
    })
    this.#needs.changed()
  }
}
