import type { CalendarAccount, CalendarRange } from '../../shared/records/calendar.ts'
import type { SystemClock } from '../../shared/SystemClock.ts'
import type { CalendarSource } from '../sources/CalendarSource.ts'
import type { CalendarStateStore } from '../state/CalendarStateStore.ts'
import type { CalendarRefreshRequest, RefreshExecution } from './CalendarRefresh.ts'
import type { HeldOffAccounts } from './HeldOffAccounts.ts'

/** What all accounts of one refresh share. */
export interface RefreshContext {
  store: CalendarStateStore
  source: CalendarSource
  clock: Pick<SystemClock, 'now'>
  request: CalendarRefreshRequest & { execution: RefreshExecution }
  range: CalendarRange
  /** When the refresh began: the user may land in another one meanwhile. */
  timezone: string
  heldOff: HeldOffAccounts
}

/** Whether the account may still be read, under the identity that it had. */
export async function isListed(
  { source, request }: RefreshContext,
  { identityKey }: Pick<CalendarAccount, 'identityKey'>,
) {
  const accounts = await source.accounts(request.runProfile)
  return accounts.some((account) => account.identityKey === identityKey)
}
