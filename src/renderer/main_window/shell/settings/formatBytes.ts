/**
 * Writes a byte count in KiB below one mebibyte, else in MiB: 1536 gives “1.5 KiB”.
 */
const kibibyte = 1024
const mebibyte = kibibyte * kibibyte

export function formatBytes(bytes: number) {
  return bytes < mebibyte
    ? `${(bytes / kibibyte).toFixed(1)} KiB`
    : `${(bytes / mebibyte).toFixed(1)} MiB`
}
