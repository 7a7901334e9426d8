import { alreadyRecovered } from '../../../../shared/routines/alreadyRecovered.ts'

const unknownFailure = 'Something went wrong.'

/** Reads a failed request: its code, when the application gave one, and a sentence for the user. */
export function decodeBridgeError(error: unknown): { code: string | null; message: string } {
  if (!(error instanceof Error)) return { code: null, message: unknownFailure }
  const { message } = error
  return (
    readFailure(message.slice(message.indexOf('{'))) ?? {
      code: null,
      message: readIssue(message) ?? message,
    }
  )
}

/** Only the sentence for the user. */
export const describeError = (error: unknown) => decodeBridgeError(error).message

/**
 * As `describeError`, also when something follows the failure on its line.
 * @param lastResort Stands for a failure that says nothing.
 */
export function describeBridgeError(error: unknown, lastResort = unknownFailure) {
  if (!(error instanceof Error)) return lastResort
  const [failure = ''] = /\{"code".*\}/.exec(error.message) ?? []
  return readFailure(failure)?.message ?? describeError(error)
}

/** For a step of the set-up, where any value may have been thrown. */
export const stepErrorMessage = (error: unknown) =>
  describeBridgeError(error, 'This step could not finish. Try again.')

/** Somebody, or the application itself, had solved the problem before the user did. */
export function isAlreadyRecoveredConflict(error: unknown) {
  const { code, message } = decodeBridgeError(error)
  return code === 'conflict' && message === alreadyRecovered
}

function readFailure(text: string) {
  try {
    const { code, message } = Object(JSON.parse(text))
    if (typeof message !== 'string') return undefined
    return { code: typeof code === 'string' ? code : null, message }
  } catch {
    return undefined
  }
}

/** A request that breaks its record never leaves the page, and fails with a list of what is wrong. */
function readIssue(text: string): string | undefined {
  try {
    const { message } = Object(JSON.parse(text)[0])
    return typeof message === 'string' ? message : undefined
  } catch {
    return undefined
  }
}
