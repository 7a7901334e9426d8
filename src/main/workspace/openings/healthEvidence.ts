import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** What memory health knows of its repairs and judgments. Fails while it is not there. */
export function healthEvidence(opening: WorkspaceOpening) {
  const worker = () => opening.require('health').worker
  return {
    current: async () => worker().current(),
    adjudication: async (fingerprint: string) => worker().adjudication(fingerprint),
    repair: async (receiptId: string) => worker().repair(receiptId),
    repairsTakenBack: async (undoTokens: string[]) => worker().repairsTakenBack(undoTokens),
  }
}
