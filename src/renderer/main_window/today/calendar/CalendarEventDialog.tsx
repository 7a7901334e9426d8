/*
 * Shows one event in a dialog, with the actions that fit it in the footer. Opening it in its
 * calendar and joining go through the calendar object, by the key of the event. Asking about it
 * and opening its briefing are left to the callbacks of the owner, which also decides when the
 * dialog closes.
 */
import { ExternalLink, MapPin, Users, Video } from 'lucide-react'
import type { CalendarEvent } from '../../../../shared/records/calendar.ts'
import {
  AppDialog,
  DialogBody,
  DialogFooter,
  DialogHeader,
} from '../../shell/elements/AppDialog.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { timeZoneDisplayName } from '../../shell/helpers/timeZoneDisplayName.ts'
import { attendeeName } from '../session/attendeeName.ts'
import { type MeetingBriefing, useMeetingBriefing } from '../session/useMeetingBriefing.ts'
import { eventTitle } from './CalendarEventButton.tsx'
import styles from './CalendarEventDialog.module.css'
import {
  accountProviderColor,
  type CalendarViewAccount,
  calendarAccountLabel,
  calendarEventTimeText,
} from './calendarTexts.ts'
import colors from './eventColors.module.css'
import { eventDaySpan } from './eventDates.ts'
import type { Calendar } from './useCalendar.ts'

interface Props {
  event: CalendarEvent
  /**
   * May be undefined, as the owner looks it up by the event's account id. The header still draws a
   * label then.
   */
  account: CalendarViewAccount | undefined
  /**
   * The zone in which dates and times are written. Its name stands below them, so that the reader
   * knows which clock is meant.
   */
  timezone: string
  /**
   * Shared with the page behind the dialog, so a failure kept in it shows here and in the page's
   * status line alike.
   */
  calendar: Calendar
  onClose: () => void
  /**
   * Gets the briefing that the hook below has found, so the owner need not look for it again.
   */
  onOpenBriefing: (briefing: MeetingBriefing) => void
  onAsk: () => void
}

/** All that is known of an event, and the ways on from it. */
export function CalendarEventDialog(props: Props) {
  const { event, account, timezone, calendar, onClose, onOpenBriefing, onAsk } = props
  // The two links only decide which buttons appear: calendar.open is given the event key with
  // "provider" or "join", not the address. A join link also makes joining the primary action and
  // turns "Open briefing" plain. The attendees may hold duplicates, which are removed before
  // drawing because each one serves as a React key.
  const { eventKey, location, attendees, joinUrl, openUrl } = event
  // Without a briefing for this event the footer leaves out its button.
  const briefing = useMeetingBriefing(event, timezone)
  const title = eventTitle(event)
  return (
    <AppDialog ariaLabel={title} onRequestClose={onClose}>
      <DialogHeader title={title} closeLabel="Close event" onClose={onClose}>
        <span className={colors[accountProviderColor(account?.connectorId)]}>
          {calendarAccountLabel(account)}
        </span>
      </DialogHeader>
      <DialogBody>
        <div>
          <p className={styles.when}>{eventDateText(event, timezone)}</p>
          <p className={styles.small}>{timeZoneDisplayName(timezone)}</p>
        </div>
        {location && (
          <p className={styles.fact}>
            <MapPin size={16} aria-hidden />
            {location}
          </p>
        )}
        {attendees.length > 0 && (
          <section className={styles.fact} aria-label="Attendees">
            <Users size={16} aria-hidden />
            <div>
              <h3>Attendees</h3>
              <ul>
                {[...new Set(attendees)].map((attendee) => (
                  <li key={attendee} title={attendee} dir="auto">
                    {attendeeName(event, attendee)}
                  </li>
                ))}
              </ul>
            </div>
          </section>
        )}
        {calendar.failure && (
          <p role="alert" className={styles.failure}>
            {calendar.failure}
          </p>
        )}
      </DialogBody>
      <DialogFooter>
        <Button kind="quiet" onClick={onAsk}>
          Ask Tavrin
        </Button>
        {openUrl && (
          <Button
            kind="quiet"
            icon={<ExternalLink size={15} aria-hidden />}
            onClick={() => calendar.open(eventKey, 'provider')}
          >
            Open in calendar
          </Button>
        )}
        {briefing && (
          <Button kind={joinUrl ? 'plain' : 'primary'} onClick={() => onOpenBriefing(briefing)}>
            Open briefing
          </Button>
        )}
        {joinUrl && (
          <Button
            kind="primary"
            icon={<Video size={16} aria-hidden />}
            onClick={() => calendar.open(eventKey, 'join')}
          >
            Join meeting
          </Button>
        )}
      </DialogFooter>
    </AppDialog>
  )
}

/**
 * Writes the date, or the span of dates, followed by the time text. Both depend on the time zone,
 * so they must be given the same one.
 */
function eventDateText(event: CalendarEvent, timezone: string) {
  const time = calendarEventTimeText(event, timezone)
  const { first, last } = eventDaySpan(event, timezone)
  const firstDay = formatTime(first, 'longWeekdayDate')
  // Only all-day events show a span: one from 2026-03-09 to 2026-03-11 gets both dates with a dash
  // between them. A timed event that runs past midnight shows just its first day, and an all-day
  // event of a single day does not repeat its date.
  const isLong = event.allDay && first !== last
  return `${isLong ? `${firstDay} – ${formatTime(last, 'longWeekdayDate')}` : firstDay} · ${time}`
}
