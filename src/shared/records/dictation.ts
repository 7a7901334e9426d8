/** What one dictation may take, in the window and in the main process. */
export const DictationLimits = {
  recordingMs: 300_000,
  transcriptionMs: 120_000,
  maximumBytes: 16_777_216,
} as const
