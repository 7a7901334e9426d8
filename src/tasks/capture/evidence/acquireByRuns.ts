import type { CapturePass } from '../CapturePass.ts'
import type { NoEvidence } from './gatherEvidence.ts'

export async function acquireByRuns(_pass: CapturePass): Promise<NoEvidence | undefined> {
  return undefined
}
