/** For a race: fails with the signal's reason once it is aborted, and never resolves. */
export function untilAborted(signal: AbortSignal) {
  return new Promise<never>((_, reject) => {
    signal.throwIfAborted()
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
  })
}
