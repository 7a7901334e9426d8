/*
 * Answers two questions for those who plan runs: how old the data of accounts is, and which
 * meetings begin within the hour. The first goes to the calendar for 'calendar-refresh' and
 * otherwise to the mail, and an answer is also noted in the metrics. For the second, events of a
 * few days are read, then cut down to the next hour and to the accounts that briefings may use.
 * Without a calendar, the first is undefined for it and the second an empty list.
 */
import type { CalendarRefreshService } from '../../calendar/refresh/CalendarRefreshService.ts'
import {
  type CalendarEvent,
  type CalendarRange,
  localDateOfInstant,
} from '../../shared/records/calendar.ts'
import type { FreshnessRoutineId } from '../../shared/records/routineProgress.ts'
import type { RunProfile } from '../../shared/records/runProfiles.ts'
import type { OperatingMetricsRecorder } from '../metrics/OperatingMetricsRecorder.ts'
import { digestOf } from './accountDemand.ts'
import type { DemandEvidence, SourceInspection, UpcomingMeeting } from './Demand.ts'

interface Needs {
  /** Missing when it could not be opened. */
  calendar?: Pick<CalendarRefreshService, 'refreshEvidence' | 'query' | 'timezone'>
  mail?: { refreshEvidence(profile: RunProfile): Promise<SourceInspection> }
  /** The ids of the accounts that briefings may use. */
  briefingAccounts(profile: RunProfile): Promise<string[]>
  metrics: Pick<OperatingMetricsRecorder, 'noteFreshness'>
}

const hourMs = 60 * 60_000

/** Tells how old the data of accounts is, and which meetings come next. */
export class DemandEvidenceSource implements DemandEvidence {
  #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async inspect(routineId: FreshnessRoutineId, profile: RunProfile, range?: CalendarRange) {
    const { calendar, mail, metrics } = this.#needs
    const inspection = await (routineId === 'calendar-refresh'
      ? calendar?.refreshEvidence(profile, range)
      : mail?.refreshEvidence(profile))
    // Without an answer nothing is noted, and the caller gets the undefined as it is.
    if (inspection) metrics.noteFreshness(routineId, profile, inspection)
    return inspection
  }

  async meetings(profile: RunProfile, now: Date): Promise<UpcomingMeeting[]> {
    const { calendar, briefingAccounts } = this.#needs
    if (!calendar) return []
    const { timezone } = calendar
    // At 23:30 on the 1st, 25 hours later is 00:30 on the 3rd, so a meeting at 00:10 on the 2nd
    // lies inside the range.
    const dateIn = (hours: number) =>
      localDateOfInstant(new Date(now.getTime() + hours * hourMs).toISOString(), timezone)
    // The day after the next hour, for a meeting just after midnight.
    const range = { from: dateIn(0), to: dateIn(25) }
    const { events } = await calendar.query(range, { runProfile: profile })
    // A meeting that begins at this very moment is out, one in exactly 60 minutes is in. A start
    // that can't be parsed gives NaN and fails both comparisons.
    const isNext = ({ allDay, start }: CalendarEvent) => {
      const inMs = Date.parse(start) - now.getTime()
      return !allDay && inMs > 0 && inMs <= hourMs
    }
    const next = events.filter(isNext)
    // Mostly there is none, and this is asked all day long.
    if (next.length === 0) return []
    const accountIds = await briefingAccounts(profile)
    const ofBriefing = next.filter(({ accountId }) => accountIds.includes(accountId))
    return ofBriefing.map((event) => {
      const { sourceIdentityKey, accountId, calendarId, providerEventId, start } = event
      const source = [sourceIdentityKey, accountId, calendarId, providerEventId, start]
      return {
        localDate: localDateOfInstant(start, timezone),
        startsAt: start,
        revision: digestOf([...source, event.contextFingerprint ?? event]),
      }
    })
  }
}
