import type { WorkspaceOpening } from '../WorkspaceOpening.ts'

/** What memory health knows of its repairs and judgments. Fails while it is not there. */
export function healthEvidence(opening: WorkspaceOpening) {
  const worker = () => opening.require('health').worker
  return {
    current: async () => worker().current(),
    adjudication: async (fingerprint: string) => worker().adjudication(fingerprint),
    awaitsJudgment: async (fingerprint: string) =>
      (await worker().findingsToJudge(1, [fingerprint])).length > 0,
    repair: async (receiptId: string) => worker().repair(receiptId),
    repairsTakenBack: async (undoTokens: string[]) => worker().repairsTakenBack(undoTokens),
  }
}
