import { invoke } from './requests.ts'

/** Runs a query under an id of its own, by which it is cancelled once the signal is aborted. */
export async function cancellableQuery<T>(
  signal: AbortSignal | undefined,
  query: (operationId: string) => Promise<T>,
) {
  const operationId = crypto.randomUUID()
  // The query may have ended meanwhile; then there is nothing to cancel.
  const cancel = () =>
    void invoke('runtime.conversations.cancelQuery', { operationId }).catch(() => {})

  const answer = query(operationId)
  if (signal?.aborted) cancel()
  signal?.addEventListener('abort', cancel, { once: true })
  try {
    return await answer
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
}
