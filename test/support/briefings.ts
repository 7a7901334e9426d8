/*
 * Makes briefings and their parts with plausible defaults, so that a test states only the fields
 * it is about. Evidence and meetings are tied together by ids of the form `calendar-<name>`, and
 * `makeBriefing` puts both into one snapshot, sealed at the end.
 */
import { makeBriefingEvidence } from '../../src/briefing/evidence/briefingEvidence.ts'
import { sealBriefing } from '../../src/briefing/sealBriefing.ts'
import type {
  BriefingEvidence,
  BriefingMeeting,
  BriefingSnapshot,
} from '../../src/shared/records/briefing.ts'

export function makeEvidence(evidenceId: string, fields: Partial<BriefingEvidence> = {}) {
  // The given fields come last, so they replace defaults, even the id.
  return makeBriefingEvidence({
    evidenceId,
    kind: 'calendar',
    label: 'Quarterly review',
    timestamp: '2030-05-01T09:00:00Z',
    excerpt: `What ${evidenceId} says.`,
    opaqueReference: `calendar-snapshot:${evidenceId}`,
    url: null,
    ...fields,
  })
}

export function makeBrief(name: string, fields: Partial<BriefingMeeting> = {}): BriefingMeeting {
  // A meeting named 'launch' cites `[calendar-launch]` in its text and lists the same id in
  // `evidenceIds`. A test that changes one of the two must change the other to keep them in
  // agreement.
  return {
    meetingId: `meeting-${name}`,
    providerEventId: name,
    calendarSource: { accountId: 'work', calendarId: 'primary' },
    startsAt: '2030-05-01T09:00:00Z',
    endsAt: '2030-05-01T10:00:00Z',
    title: `Meeting ${name}`,
    location: null,
    attendees: ['mara@contoso.example'],
    summary: `Why ${name} matters.`,
    briefMarkdown: `Mara leads ${name} [calendar-${name}].`,
    evidenceIds: [`calendar-${name}`],
    ...fields,
  }
}

/** With the calendar's evidence of each meeting, unless others are given. */
export function makeBriefing(
  meetings: BriefingMeeting[],
  fields: Partial<BriefingSnapshot> = {},
): BriefingSnapshot {
  // Evidence ids are derived from `providerEventId`, not from `evidenceIds`, so a meeting with
  // other evidence needs `evidence` in `fields`. The fields are merged before sealing, so the seal
  // is made from the final content.
  return sealBriefing({
    localDate: '2030-05-01',
    timezone: 'UTC',
    profile: 'strategic',
    generatedAt: '2030-05-01T06:00:00.000Z',
    sourceCutoff: '2030-05-01T06:00:00.000Z',
    status: 'completed',
    meetings,
    coverage: {
      accountScope: 'all-authorized',
      sourceKinds: ['calendar'],
      missingSources: [],
      publicResearchAttempted: true,
      publicResearchAvailable: false,
    },
    evidence: meetings.map(({ providerEventId }) => makeEvidence(`calendar-${providerEventId}`)),
    ...fields,
  })
}
