import { probeInterval, retryDelay } from '../../shared/recoveryDelays.ts'

/** How long to wait after so many failures in a row; the first waits differ by up to a fifth. */
export function storageCheckDelay(identity: string, failures: number) {
  return failures <= 3 ? retryDelay(identity, failures) : probeInterval(failures - 4)
}
