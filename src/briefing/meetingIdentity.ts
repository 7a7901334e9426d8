import type { BriefingMeeting } from '../shared/records/briefing.ts'

/** The same for the same meeting in every run, draft and saved briefing, also when it has moved. */
export function meetingIdentityKey({
  calendarSource,
  providerEventId,
}: Pick<BriefingMeeting, 'calendarSource' | 'providerEventId'>) {
  const { accountId = null, calendarId = null } = calendarSource ?? {}
  return JSON.stringify([accountId, calendarId, providerEventId])
}
