import { sha256Hex } from '../shared/node/sha256Hex.ts'
import {
  type BriefingSnapshot,
  briefingSnapshotSchema,
  sortBriefingMeetings,
} from '../shared/records/briefing.ts'

/** Puts the meetings in order and names the content by its revision; fails when it is no briefing. */
export function sealBriefing(
  briefing: Omit<BriefingSnapshot, 'revision' | 'schemaVersion' | 'snapshotId'>,
): BriefingSnapshot {
  const { revision: _, ...content } = briefingSnapshotSchema.parse({
    ...briefing,
    schemaVersion: 1,
    snapshotId: `briefing-${briefing.localDate}`,
    meetings: sortBriefingMeetings(briefing.meetings),
    revision: '0'.repeat(64),
  })
  return { ...content, revision: sha256Hex(JSON.stringify(content)) }
}
