export type WorkspaceBriefing = object

/** The briefing of the day. Without it Today shows the rest. */
export async function openBriefing(): Promise<WorkspaceBriefing> {
  return {}
}
