import type { ValueOutcome } from '../../../shared/records/valueMetrics.ts'

export interface WorkspaceMetrics {
  /** Takes what features have done for the user, and never fails. */
  recordSafely?(outcomes: ValueOutcome[]): unknown
}

/** The time that Tavrin saved. Without it only these figures are missing. */
export async function openMetrics(): Promise<WorkspaceMetrics> {
  return {}
}
