/** Lets go of a work that nobody wants any more, though the work itself goes on. */
export function whileWanted<T>(work: Promise<T>, signal: AbortSignal | undefined) {
  if (!signal) return work
  return new Promise<T>((resolve, reject) => {
    const letGo = () => reject(signal.reason)
    if (signal.aborted) letGo()
    signal.addEventListener('abort', letGo)
    // A signal may live for weeks, and would keep every work that somebody has ever waited for.
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', letGo))
  })
}
