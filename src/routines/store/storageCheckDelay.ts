const minuteMs = 60_000
const firstDelaysMs = [minuteMs, 5 * minuteMs, 15 * minuteMs]
const laterDelaysMs = [15 * minuteMs, 60 * minuteMs, 240 * minuteMs]

/** How long to wait after so many failures in a row; the first waits differ by up to a fifth. */
export function storageCheckDelay(identity: string, failures: number) {
  const first = firstDelaysMs[failures - 1]
  if (first === undefined) return laterDelaysMs[Math.min(failures - 4, 2)]!
  return Math.round(first * (0.8 + 0.4 * shareOf(`${identity}:${failures}`)))
}

/** The same number from 0 to 1 for the same text (FNV-1a). */
function shareOf(text: string) {
  let hash = 2_166_136_261
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619)
  }
  return (hash >>> 0) / 0xffffffff
}
