/*
 * Checks the rules that the briefing records add to their plain field types, and the two helpers
 * that order meetings and end research. The factories below build valid records, and each test
 * changes just what its rule is about, so a refusal can be traced to that change. Evidence and
 * meetings are tied by `evidenceId`: a meeting lists the ids, and the snapshot holds the evidence.
 */
import { describe, expect, test } from 'vitest'
import {
  attendeeResearchCacheSchema,
  type BriefingEvidenceKind,
  briefingEvidenceSchema,
  briefingSnapshotSchema,
  briefingStageCheckpointSchema,
  researchWindowEnded,
  sortBriefingMeetings,
} from './briefing.ts'

const digest = 'a'.repeat(64)
const time = '2030-05-01T08:00:00Z'

const makeEvidence = (evidenceId: string, kind: BriefingEvidenceKind = 'public') => ({
  evidenceId,
  kind,
  label: 'Quarterly report',
  timestamp: time,
  excerpt: 'Sales grew.',
  fingerprint: digest,
  opaqueReference: `memory:${evidenceId}`,
})

/**
 * Refers to the evidence `known` unless told otherwise, so a snapshot with such a meeting must
 * hold evidence of that id.
 */
const makeMeeting = (meetingId: string, evidenceIds = ['known']) => ({
  meetingId,
  providerEventId: 'event',
  startsAt: time,
  endsAt: '2030-05-01T09:00:00Z',
  title: 'Review',
  location: null,
  attendees: [],
  summary: 'A review.',
  briefMarkdown: 'A review.',
  evidenceIds,
})

test('evidence links only to secure pages, and to none by default', () => {
  const evidence = makeEvidence('known')
  expect(briefingEvidenceSchema.parse(evidence).url).toBeNull()
  // The same evidence has just parsed without an address, so only the `http` scheme can cause the
  // refusal.
  const url = 'http://example.com/report'
  expect(briefingEvidenceSchema.safeParse({ ...evidence, url }).success).toBe(false)
})

test('a briefing names every missing reference of its meetings', () => {
  const result = briefingSnapshotSchema.safeParse({
    schemaVersion: 1,
    snapshotId: 'briefing-2030-05-01',
    localDate: '2030-05-01',
    timezone: 'Europe/Berlin',
    profile: 'strategic',
    generatedAt: time,
    sourceCutoff: time,
    status: 'completed',
    revision: digest,
    meetings: [makeMeeting('first', ['lost', 'known', 'lost']), makeMeeting('second', ['gone'])],
    coverage: {
      accountScope: 'all-authorized',
      sourceKinds: ['memory'],
      missingSources: [],
      publicResearchAttempted: true,
      publicResearchAvailable: false,
    },
    evidence: [makeEvidence('known', 'memory')],
  })
  // There is one issue for each missing reference, not for each missing id: `lost` stands twice in
  // the first meeting and is reported twice, while `known` is found and passes. The order follows
  // the meetings, and the path names the evidence list rather than the meeting.
  expect(result.error?.issues.map(({ path, message }) => [path, message])).toEqual([
    [['evidence'], 'Unknown briefing evidence: lost'],
    [['evidence'], 'Unknown briefing evidence: lost'],
    [['evidence'], 'Unknown briefing evidence: gone'],
  ])
})

test('cached attendee research holds nothing private', () => {
  const cache = {
    schemaVersion: 1,
    cacheKey: digest,
    attendeeKeys: ['ann lee'],
    refreshedAt: time,
    expiresAt: time,
  }
  // The index gives each item an id of its own, so the cases differ only in number and kind.
  const accepts = (...kinds: BriefingEvidenceKind[]) => {
    const evidence = kinds.map((kind, index) => makeEvidence(`item-${index}`, kind))
    return attendeeResearchCacheSchema.safeParse({ ...cache, evidence }).success
  }
  expect(accepts()).toBe(true)
  expect(accepts('public', 'public')).toBe(true)
  // A single private item refuses the whole cache; it isn't filtered out.
  expect(accepts('public', 'mail')).toBe(false)
})

describe('a checkpoint carries what its phase promises', () => {
  const freshnessResult = { complete: true, checkedAccountIds: ['work'], changedMeetingIds: [] }
  const discovery = {
    calendarReadObserved: true,
    completedMeetingIds: [],
    meetings: [],
    evidence: [],
    sources: [],
  }
  // A `plan` of `freshness` needs `freshnessThrough`, which the `research` plan may not carry. A
  // `complete` checkpoint needs the result that belongs to its stage: `freshnessResult` for
  // `freshness`, `discovery` for `selection`. Carrying both doesn't help `research`.
  test.each([
    { valid: true, fields: { phase: 'resume', stage: 'research' } },
    { valid: true, fields: { phase: 'repair', stage: 'calendar' } },
    { valid: true, fields: { phase: 'plan', stage: 'freshness', freshnessThrough: time } },
    { valid: false, fields: { phase: 'plan', stage: 'freshness' } },
    { valid: false, fields: { phase: 'plan', stage: 'research', freshnessThrough: time } },
    { valid: true, fields: { phase: 'complete', stage: 'freshness', freshnessResult } },
    { valid: true, fields: { phase: 'complete', stage: 'selection', discovery } },
    { valid: false, fields: { phase: 'complete', stage: 'selection', freshnessResult } },
    { valid: false, fields: { phase: 'complete', stage: 'research', freshnessResult, discovery } },
  ])('$fields.phase of $fields.stage: $valid', ({ valid, fields }) => {
    // The row supplies `phase` and `stage`, which this base lacks, so each row must name both.
    const checkpoint = {
      key: digest,
      localDate: '2030-05-01',
      updatedAt: time,
      sourceCheckedAt: time,
      sourceRunId: 'run',
      prompt: '',
      assistantText: '',
      sources: [],
      calendarReadObserved: true,
      mailReadConnectorIds: [],
      ...fields,
    }
    expect(briefingStageCheckpointSchema.safeParse(checkpoint).success).toBe(valid)
  })
})

test('meetings stand in the order of their instants, then of their ids', () => {
  // In UTC, `later` starts at 08:30 and `earlier` at 07:30, though their texts would sort the
  // other way round. The other three start at 08:00; `shorter` ends at 08:15 and so comes before
  // `a` and `b`, which end at 09:00 and are left to their ids.
  const meetings = [
    makeMeeting('b'),
    makeMeeting('a'),
    { ...makeMeeting('later'), startsAt: '2030-05-01T04:30:00-04:00' },
    { ...makeMeeting('earlier'), startsAt: '2030-05-01T09:30:00+02:00' },
    { ...makeMeeting('shorter'), endsAt: '2030-05-01T08:15:00Z' },
  ]
  expect(sortBriefingMeetings(meetings).map(({ meetingId }) => meetingId)).toEqual([
    'earlier',
    'shorter',
    'a',
    'b',
    'later',
  ])
})

test('only research ends at its deadline', () => {
  // `as const` keeps `stage` as the literal `research` instead of widening it to a string.
  const research = { stage: 'research', researchDeadlineAt: 1000 } as const
  expect(researchWindowEnded(research, 999)).toBe(false)
  // The deadline itself already counts as ended: 999 is still open, 1000 is not.
  expect(researchWindowEnded(research, 1000)).toBe(true)
  expect(researchWindowEnded({ ...research, stage: 'repair' }, 1000)).toBe(false)
  // Without a deadline, or without any checkpoint, the window stays open.
  expect(researchWindowEnded({ stage: 'research' }, 1000)).toBe(false)
  expect(researchWindowEnded(undefined, 1000)).toBe(false)
})
