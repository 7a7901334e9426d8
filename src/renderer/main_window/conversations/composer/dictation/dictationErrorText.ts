/*
 * Turns whatever ended a dictation into a sentence for the user. Known microphone failures are
 * looked up by the error's name; the rest goes to the bridge's own description, with a general
 * sentence handed along.
 */
import { describeBridgeError } from '../../../shell/client/bridgeErrors.ts'

const noAccess = 'Allow microphone access for Tavrin in system settings, then try again.'
const noMicrophone =
  'No microphone is available. Check that it is connected and not in use by another app.'

/** What the browser calls it when it can't give the microphone. */
const microphoneFailures: Record<string, string> = {
  NotAllowedError: noAccess,
  SecurityError: noAccess,
  NotFoundError: noMicrophone,
  NotReadableError: noMicrophone,
}

export const dictationErrorText = (error: unknown) =>
  (error instanceof Error && microphoneFailures[error.name]) ||
  describeBridgeError(error, 'Could not transcribe the recording. Please try again.')
