/** How many items to take at a time, after what went wrong with the last ones. */
export function routineBatchSize(recoveryStrategy: string | undefined, batchSize: number) {
  if (recoveryStrategy === 'isolate-target') return Math.min(1, batchSize)
  return recoveryStrategy === 'split-batch' ? Math.ceil(batchSize / 2) : batchSize
}
