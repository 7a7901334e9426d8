import type { BriefingMeeting } from '../../../../shared/records/briefing.ts'

/** Names one meeting of a briefing, also after the briefing was prepared again. */
export function meetingSelectionKey({
  calendarSource,
  providerEventId,
  startsAt,
}: Pick<BriefingMeeting, 'calendarSource' | 'providerEventId' | 'startsAt'>) {
  const source = calendarSource && {
    accountId: calendarSource.accountId,
    calendarId: calendarSource.calendarId,
  }
  return JSON.stringify([source ?? null, providerEventId, startsAt])
}
