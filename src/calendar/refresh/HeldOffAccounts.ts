import type { CalendarAccount } from '../../shared/records/calendar.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { CalendarAccountFailure } from './CalendarRefresh.ts'

/** Remembers which accounts have named a time to come back, so that nobody asks them before it. */
export class HeldOffAccounts {
  #clock: Pick<SystemClock, 'now'>
  #failures = new Map<string, CalendarAccountFailure>()

  constructor(clock: Pick<SystemClock, 'now'>) {
    this.#clock = clock
  }

  note(account: CalendarAccount, profile: RunProfile, failures: CalendarAccountFailure[]) {
    const named = failures.find(({ retryNotBefore }) => retryNotBefore !== undefined)
    if (named) this.#failures.set(keyOf(account, profile), named)
  }

  /** With what the account has failed, as long as it wants to be left alone. */
  find(account: CalendarAccount, profile: RunProfile) {
    const key = keyOf(account, profile)
    const failure = this.#failures.get(key)
    const isOver = Date.parse(failure?.retryNotBefore ?? '') <= this.#clock.now().getTime()
    if (isOver) this.#failures.delete(key)
    return isOver ? undefined : failure
  }
}

/** Another AI has its own way to the account, and its own allowance. */
function keyOf({ identityKey }: CalendarAccount, profile: RunProfile) {
  const { providerId, connectionId, accountScope } = profile
  return JSON.stringify([identityKey, providerId, connectionId, accountScope])
}
