/**
 * Aborted after so long, also where only `AbortSignal.any` knows it: Node.js 20 may then collect a
 * plain `AbortSignal.timeout` as garbage, and whoever waits would wait for ever.
 */
export function timeLimit(milliseconds: number) {
  const signal = AbortSignal.timeout(milliseconds)
  // Node.js keeps every time limit on which somebody listens.
  signal.addEventListener('abort', () => {}, { once: true })
  return signal
}
