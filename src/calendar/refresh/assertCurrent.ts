import { ProductError } from '../../shared/errors/ProductError.ts'
import type { CalendarRefreshRequest } from './CalendarRefresh.ts'

/** Fails once nobody wants the refresh any more, or another turn has taken over. */
export async function assertCurrent({
  signal,
  execution,
}: Pick<CalendarRefreshRequest, 'signal' | 'execution'>) {
  throwIfCancelled(signal)
  await execution?.commitGuard?.assertCurrent()
  throwIfCancelled(signal)
}

export function throwIfCancelled(signal: AbortSignal) {
  if (signal.aborted) throw new ProductError('cancelled', 'Calendar refresh cancelled.')
}
