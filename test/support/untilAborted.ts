import { whileWanted } from '../../src/shared/whileWanted.ts'

/** Work that never ends by itself. */
export function untilAborted(signal: AbortSignal) {
  return whileWanted(new Promise<never>(() => {}), signal)
}
