/*
 * Puts the meetings, evidence and coverage of one date together into a sealed snapshot. Evidence
 * is first reduced to what the meetings cite and to the permitted number, then the meetings'
 * citations are reduced to what is left, so no meeting refers to an item that the snapshot lacks.
 * The coverage and the status are derived last, from that reduced evidence.
 */
import type {
  BriefingCoverage,
  BriefingEvidence,
  BriefingMeeting,
  BriefingSnapshot,
} from '../shared/records/briefing.ts'
import { truncateLabel } from '../shared/truncateLabel.ts'
import { citedBy, mostEvidence } from './joinBriefings.ts'
import { sealBriefing } from './sealBriefing.ts'

interface Parts extends Pick<BriefingSnapshot, 'localDate' | 'timezone' | 'profile'> {
  coverage: BriefingCoverage
  meetings: readonly BriefingMeeting[]
  /** In which all that the meetings cite is found. */
  evidence: readonly BriefingEvidence[]
  /**
   * Any text here makes the status `partial` and is also listed, shortened, among the missing
   * sources.
   */
  partialReason: string | null
  now: Date
  /** More meetings follow. */
  isDraft?: boolean
  calendarReadObserved?: boolean
  calendarCoverageComplete?: boolean
  /** Up to then the sources were read, if not up to now. */
  sourceCutoff?: string
}

const longestSource = 160

export function buildBriefingSnapshot(parts: Parts): BriefingSnapshot {
  const { localDate, timezone, profile, coverage, partialReason, now, isDraft } = parts
  const { calendarReadObserved, calendarCoverageComplete } = parts
  const evidence = evidenceOf(parts)
  // This must follow the selection of evidence: an item may have been cut there, and its id would
  // otherwise stay behind in a meeting.
  const known = new Set(evidence.map(({ evidenceId }) => evidenceId))
  const meetings = parts.meetings.map((meeting) => ({
    ...meeting,
    evidenceIds: meeting.evidenceIds.filter((id) => known.has(id)),
  }))
  const kinds = evidence.map(({ kind }) => kind)
  const generatedAt = now.toISOString()
  const sourceCutoff = parts.sourceCutoff ?? generatedAt
  const missing = [...coverage.missingSources]
  if (partialReason) missing.push(truncateLabel(partialReason, longestSource))
  return sealBriefing({
    localDate,
    timezone,
    profile,
    generatedAt,
    checkedAt: sourceCutoff,
    sourceCutoff,
    ...(calendarCoverageComplete !== undefined && { calendarCoverageComplete }),
    status: isDraft || partialReason ? 'partial' : 'completed',
    meetings,
    evidence,
    coverage: {
      ...coverage,
      sourceKinds: [...new Set([...kinds, ...(calendarReadObserved ? ['calendar' as const] : [])])],
      missingSources: [...new Set(missing)],
      publicResearchAttempted: coverage.publicResearchAttempted || meetings.length > 0,
      publicResearchAvailable: coverage.publicResearchAvailable || kinds.includes('public'),
    },
  })
}

/** Each once. On the fullest of days there is room for each meeting's entry in the calendar at least. */
function evidenceOf({ meetings, evidence }: Pick<Parts, 'meetings' | 'evidence'>) {
  const cited = meetings.flatMap((meeting) => citedBy(meeting, evidence))
  // An item cited by two meetings keeps the place of its first mention.
  const unique = [...new Map(cited.map((item) => [item.evidenceId, item])).values()]
  if (unique.length <= mostEvidence) return unique
  const isEntry = ({ kind }: BriefingEvidence) => kind === 'calendar'
  const others = unique.filter((item) => !isEntry(item))
  // With room for 5, 3 calendar entries and 4 other items, the 3 entries stay and the first 2
  // others follow.
  return [...unique.filter(isEntry), ...others].slice(0, mostEvidence)
}
