import { inBackground } from '../../inBackground.ts'
import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

const pauseMs = 1000

/** For what may be asked for thousands of times: does it at most once a second, and once at the end. */
export function callTogether(
  opening: Pick<WorkspaceOpening, 'onEnd'>,
  work: () => Promise<unknown>,
) {
  let timer: NodeJS.Timeout | undefined
  opening.onEnd(() => clearTimeout(timer))
  return () => {
    timer ??= setTimeout(() => {
      timer = undefined
      inBackground(work(), 'setup.failed')
    }, pauseMs)
  }
}
