/**
 * For many megabytes. The system gets them back as soon as nobody needs them: once a usual buffer of
 * this size is freed, the C library keeps twice as much for the next ones, for as long as the process runs.
 */
export function largeBuffer(length: number) {
  return Buffer.from(new ArrayBuffer(length, { maxByteLength: length }))
}
