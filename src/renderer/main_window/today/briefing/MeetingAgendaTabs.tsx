/*
 * Lists the meetings of a day as vertical tabs with start, title and people, and reports a choice
 * as the whole meeting. Tabs deals in ids alone, so the chosen id is looked up in the same list
 * that the tabs were made from. The ids must differ: of two meetings with the same one, the first
 * would be found for both.
 */
import type { BriefingMeeting } from '../../../../shared/records/briefing.ts'
import { Tabs } from '../../shell/elements/Tabs.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { attendeeName } from '../session/attendeeName.ts'
import styles from './MeetingAgendaTabs.module.css'

interface Props {
  meetings: readonly BriefingMeeting[]
  /**
   * Only its id is used, so it need not be the same object as the one in the list.
   */
  selected: BriefingMeeting
  onSelect: (meeting: BriefingMeeting) => void
}

/** The meetings of the day, of which one is read. */
export function MeetingAgendaTabs({ meetings, selected, onSelect }: Props) {
  const format = useTimeFormat()
  return (
    <nav aria-label="Meeting agenda">
      <Tabs
        name="briefing"
        label="Meeting briefs"
        isVertical
        className={styles.tabs}
        tabs={meetings.map((meeting) => ({
          id: meeting.meetingId,
          label: (
            <>
              <span className={styles.time}>{format(meeting.startsAt, 'clockTime')}</span>
              <span className={styles.title} dir="auto">
                {meeting.title}
              </span>
              <span className={styles.people}>
                {meeting.attendees.map((person) => attendeeName(meeting, person)).join(', ')}
              </span>
            </>
          ),
        }))}
        chosen={selected.meetingId}
        onChoose={(id) => onSelect(meetings.find(({ meetingId }) => meetingId === id)!)}
      />
    </nav>
  )
}
