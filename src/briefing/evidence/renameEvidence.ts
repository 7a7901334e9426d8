import type { BriefingEvidence, BriefingMeeting } from '../../shared/records/briefing.ts'

const longestId = 200

interface Brief {
  meeting: BriefingMeeting
  /** All that the meeting cites, by its present names. */
  evidence: readonly BriefingEvidence[]
}

/**
 * Gives the sources of a brief new names where theirs stand for other sources already, also in its
 * text: each research names its sources itself, and two easily take the same name.
 */
export function renameEvidence(
  { meeting, evidence }: Brief,
  taken: ReadonlyMap<string, BriefingEvidence>,
): { meeting: BriefingMeeting; evidence: BriefingEvidence[] } {
  const names = new Map<string, string>()
  const renamed = evidence.map((item) => {
    const { evidenceId, fingerprint } = item
    const holder = taken.get(evidenceId)
    if (!holder || holder.fingerprint === fingerprint) return item
    const ending = `-${fingerprint.slice(0, 12)}`
    const name = evidenceId.slice(0, longestId - ending.length) + ending
    names.set(evidenceId, name)
    return { ...item, evidenceId: name }
  })
  if (names.size === 0) return { meeting, evidence: renamed }
  const nameOf = (id: string) => names.get(id) ?? id
  return {
    evidence: renamed,
    meeting: {
      ...meeting,
      summary: renameCitations(meeting.summary, nameOf),
      briefMarkdown: renameCitations(meeting.briefMarkdown, nameOf),
      evidenceIds: [...new Set(meeting.evidenceIds.map(nameOf))],
    },
  }
}

/** One pair of brackets may hold several names. */
function renameCitations(text: string, nameOf: (id: string) => string) {
  return text.replace(/\[([^[\]\n]+)\]/g, (_, cited: string) => {
    const whole = nameOf(cited)
    return `[${whole === cited ? cited.replace(/[^\s,;]+/g, nameOf) : whole}]`
  })
}
