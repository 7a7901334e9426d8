import type {
  RequestChannel,
  RequestOf,
  ResponseOf,
} from '../../shared/contract/ChannelContract.ts'
import { ProductError, type ProductErrorCode } from '../../shared/errors/ProductError.ts'
import type { ShellState } from '../ShellState.ts'
import type { RegisterChannel } from './registerChannel.ts'

type Answers = {
  [C in RequestChannel]?: (shell: ShellState, request: RequestOf<C>) => ResponseOf<C>
}

/**
 * For channels whose service does not exist yet. Each answers as it would if that service were
 * missing, or says truthfully that there is nothing. Whoever builds the service takes its channels
 * off the family's list.
 */
export function registerWaiting(register: RegisterChannel, shell: ShellState, answers: Answers) {
  for (const [channel, answer] of Object.entries(answers)) {
    register(channel as RequestChannel, (request) => answer(shell, request as never))
  }
}

export const refuse = (code: ProductErrorCode, message: string) => (): never => {
  throw new ProductError(code, message)
}

/** Without an open workspace it says so instead. */
export const inWorkspace =
  <T>(answer: () => T) =>
  ({ workspace }: ShellState) => {
    workspace.requireWorkspaceId()
    return answer()
  }

export const noRoutines = refuse('runtime-unavailable', 'Local routines are not ready')
export const noEmail = inWorkspace(refuse('runtime-unavailable', 'Email triage is not ready.'))
