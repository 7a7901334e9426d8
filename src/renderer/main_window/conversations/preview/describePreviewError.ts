/*
 * Gives the preview's actions one shared fallback sentence for errors.
 */
import { describeBridgeError } from '../../shell/client/bridgeErrors.ts'

export const describePreviewError = (error: unknown) =>
  describeBridgeError(error, 'The document preview is unavailable.')
