import type { RefreshRequest } from './RefreshRequest.ts'

/** Fails once nobody wants the check any more, or another turn has taken over. */
export async function assertCurrent({
  signal,
  execution,
}: Pick<RefreshRequest, 'signal' | 'execution'>) {
  signal.throwIfAborted()
  await execution.commitGuard?.assertCurrent()
  signal.throwIfAborted()
}
