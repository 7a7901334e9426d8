/*
 * Shows the briefing of one day in one of four forms: loading, missing, a day without meetings, or
 * an agenda beside the meeting that is read. All parts draw on one briefing object, which carries
 * the day, the progress, the failure and the calls that prepare or reread it. The chosen meeting
 * lives in the session by date, so tabs, steps and other pages share it. Without a snapshot
 * MissingBriefing takes over; with one, Agenda offers the refresh and BriefingState tells its age.
 */
import { ChevronLeft, ChevronRight, RefreshCw, TriangleAlert } from 'lucide-react'
import { type ReactNode, useEffect, useId } from 'react'
import type { BriefingSnapshot } from '../../../../shared/records/briefing.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { meetingSelectionKey } from '../session/meetingSelectionKey.ts'
import { useTodaySession } from '../session/TodaySession.tsx'
import { useScrollRestore } from '../session/useScrollRestore.ts'
import { BriefingReader } from './BriefingReader.tsx'
import { BriefingRebuildDialog } from './BriefingRebuildDialog.tsx'
import styles from './BriefingView.module.css'
import { keepMeetingSelection } from './keepMeetingSelection.ts'
import { MeetingAgendaTabs } from './MeetingAgendaTabs.tsx'
import { NextBriefingNotice } from './NextBriefingNotice.tsx'
import { type Briefing, useBriefing } from './useBriefing.ts'

interface Props {
  date: string
  today: string
  onSelectDate: (date: string) => void
}

/** What the user should know before the meetings of a day. */
export function BriefingView({ date, today, onSelectDate }: Props) {
  const briefing = useBriefing(date, today)
  const { day, failure } = briefing
  const snapshot = day?.snapshot ?? null
  const selection = useSelectedMeeting(snapshot)
  const { meeting, position, select } = selection
  // The key holds both the day and the meeting, so that each brief has a scroll position of its
  // own; the second argument turns true once a day is there.
  useScrollRestore(`briefing:${date}:${meeting ? meetingSelectionKey(meeting) : ''}`, !!day)

  // A failure without a day must get past this line, or the panel would go on loading;
  // MissingBriefing then shows it with a button to try again.
  if (!day && !failure) return <LoadingPanel>Loading briefing…</LoadingPanel>
  // Only today points onward, and only without a meeting to read. A missing snapshot has no
  // meeting either, so the notice can also stand below MissingBriefing.
  const next = date === today && !meeting && (
    <NextBriefingNotice today={today} snapshot={snapshot} onSelectDate={onSelectDate} />
  )
  if (!snapshot) return <MissingBriefing briefing={briefing}>{next}</MissingBriefing>

  const { meetings } = snapshot
  const agenda = <Agenda briefing={briefing} snapshot={snapshot} date={date} today={today} />
  // Here Agenda itself renders BriefingState, as the day has no meetings; below, it comes after
  // the tabs instead, so that it shows once in either case.
  if (!meeting)
    return (
      <div className={styles.alone} aria-busy={briefing.progress !== null}>
        {agenda}
        {next}
      </div>
    )
  // The key builds a new reader for each meeting, so that a source opened in one does not stay
  // open in the next. Tabs, steps and hasTab all ask for more than one meeting: the reader may
  // name itself by a tab only where tabs are shown. Position counts from 0, so the second of three
  // reads "2 of 3", and the buttons are disabled at both ends because no meeting lies beyond them.
  return (
    <div className={styles.briefing} aria-busy={briefing.progress !== null}>
      <div className={styles.agenda}>
        {agenda}
        {meetings.length > 1 && (
          <MeetingAgendaTabs meetings={meetings} selected={meeting} onSelect={select} />
        )}
        <BriefingState briefing={briefing} snapshot={snapshot} />
      </div>
      <div className={styles.reading}>
        <BriefingReader
          key={meeting.meetingId}
          date={date}
          meeting={meeting}
          evidence={snapshot.evidence}
          hasTab={meetings.length > 1}
        />
        {meetings.length > 1 && (
          <footer className={styles.steps}>
            <Button
              small
              kind="quiet"
              icon={<ChevronLeft size={16} aria-hidden />}
              disabled={position === 0}
              onClick={() => select(meetings[position - 1]!)}
            >
              Previous
            </Button>
            <span>
              {(position + 1).toLocaleString()} of {meetings.length.toLocaleString()}
            </span>
            <Button
              small
              disabled={position === meetings.length - 1}
              onClick={() => select(meetings[position + 1]!)}
            >
              Next
              <ChevronRight size={16} aria-hidden />
            </Button>
          </footer>
        )}
      </div>
    </div>
  )
}

/** The meeting that was chosen for the day, here or on another page. */
function useSelectedMeeting(snapshot: BriefingSnapshot | null) {
  const { state, update } = useTodaySession()
  useEffect(() => {
    if (!snapshot) return
    const keys = snapshot.meetings.map(meetingSelectionKey)
    // Each new snapshot hands its keys to the session, since the meeting chosen before may no
    // longer be among them.
    update((state) => keepMeetingSelection(state, snapshot.localDate, keys))
  }, [update, snapshot])
  const meetings = snapshot?.meetings ?? []
  const key = snapshot && state.meetingByDate[snapshot.localDate]
  const chosen = meetings.findIndex((meeting) => meetingSelectionKey(meeting) === key)
  // Without a match findIndex gives -1, which becomes 0, so the first meeting is read until
  // another is chosen. On an empty day the position is 0 as well, but nothing lies there, and the
  // meeting is null.
  const position = Math.max(chosen, 0)
  return {
    meeting: meetings[position] ?? null,
    position,
    // Replaces the entry of this day alone, so that the choices of other days stay. The date is
    // that of the snapshot, the same one by which the choice is looked up above. Without a
    // snapshot nothing is written.
    select: (meeting: BriefingSnapshot['meetings'][number]) =>
      snapshot &&
      update((state) => ({
        ...state,
        meetingByDate: {
          ...state.meetingByDate,
          [snapshot.localDate]: meetingSelectionKey(meeting),
        },
      })),
  }
}

interface AgendaProps {
  briefing: Briefing
  snapshot: BriefingSnapshot
  date: string
  today: string
}

/** How many meetings the day has, and the way to newer facts. */
function Agenda({ briefing, snapshot, date, today }: AgendaProps) {
  const { day, progress, failure, prepare } = briefing
  const { meetings, coverage } = snapshot
  const { missingSources } = coverage
  // Null alone means that nothing runs; a progress text of whatever content keeps the buttons
  // disabled.
  const isPreparing = progress !== null
  // One meeting is written as a word, three as "3 external meetings"; with none, "today" is added
  // only when the day is today.
  const heading =
    meetings.length === 1
      ? 'One external meeting'
      : meetings.length > 1
        ? `${meetings.length.toLocaleString()} external meetings`
        : `No external meetings${date === today ? ' today' : ''}`
  // canRefresh decides whether refresh, rebuild and retry are offered at all, while a running
  // preparation only disables them. The clicks are wrapped so that prepare does not get the event
  // as its argument, where true stands for the rebuild. A failure shows beside the meetings that
  // are already there and does not replace them.
  return (
    <header className={styles.header}>
      <div className={styles.kicker}>
        <p>{date === today ? 'Today' : formatTime(date, 'longWeekday')}’s agenda</p>
        {day?.canRefresh && (
          <>
            <IconButton
              small
              label={isPreparing ? 'Briefing is being prepared' : 'Refresh briefing'}
              icon={<RefreshCw className={isPreparing ? styles.turning : ''} size={15} />}
              disabled={isPreparing}
              onClick={() => prepare()}
            />
            <BriefingRebuildDialog disabled={isPreparing} onRebuild={() => prepare(true)} />
          </>
        )}
      </div>
      {/* Without its calendar, nobody knows whether the day has meetings. */}
      {(meetings.length > 0 || missingSources.length === 0) && <h2>{heading}</h2>}
      {missingSources.map((sentence) => (
        <p key={sentence} className={styles.missing}>
          <TriangleAlert size={15} aria-hidden />
          {sentence}
        </p>
      ))}
      {meetings.length === 0 && <BriefingState briefing={briefing} snapshot={snapshot} />}
      {failure && (
        <div role="alert" className={styles.failure}>
          {failure}
          {day?.canRefresh && (
            <Button small disabled={isPreparing} onClick={() => prepare()}>
              Retry
            </Button>
          )}
        </div>
      )}
    </header>
  )
}

/** How old the briefing is, and what happens to it now. */
function BriefingState({ briefing, snapshot }: Pick<AgendaProps, 'briefing' | 'snapshot'>) {
  const format = useTimeFormat()
  // The time of the check goes first; that of the generation is shown only where there is no
  // check.
  const { checkedAt, generatedAt } = snapshot
  // The line for the progress stays even when it is empty, because screen readers announce changes
  // reliably only in a live region that is already on the page.
  return (
    <div className={styles.state}>
      <p>
        {checkedAt
          ? `Checked ${format(checkedAt, 'dayTime')}`
          : `Generated ${format(generatedAt, 'dayTime')}`}
        {briefing.day?.freshness === 'stale' && ' · Needs refresh'}
      </p>
      <p aria-live="polite">{briefing.progress}</p>
    </div>
  )
}

interface MissingProps {
  briefing: Briefing
  /** The way to a day that has meetings. */
  children: ReactNode
}

/**
 * Stands in for a day that has no snapshot. Its two buttons exclude each other: while no day could
 * be read, refresh reads it again; once there is a day, prepare is offered if canRefresh allows
 * it.
 */
function MissingBriefing({ briefing, children }: MissingProps) {
  const { day, progress, failure, prepare, refresh } = briefing
  const title = useId()
  const isPreparing = progress !== null
  // Decides only the words on the button: after "failed" it says Retry, for a day without a state
  // Prepare briefing, and while work runs Preparing… goes before both.
  const hasFailed = ['blocked', 'failed', 'partial'].includes(day?.latestRoutineState ?? '')
  return (
    <section className={styles.alone} aria-labelledby={title}>
      <p id={title} className={styles.name}>
        Daily Briefing
      </p>
      {day && <h2>{day.message || 'No briefing yet.'}</h2>}
      {failure && (
        <Notice
          tone="danger"
          action={
            // Before anything could be read, nobody knows whether there is something to prepare.
            !day && (
              <Button small onClick={refresh}>
                Try again
              </Button>
            )
          }
        >
          {failure}
        </Notice>
      )}
      {day?.canRefresh && (
        <Button
          kind="primary"
          icon={<RefreshCw size={16} aria-hidden />}
          busy={isPreparing}
          disabled={isPreparing}
          onClick={() => prepare()}
        >
          {isPreparing ? 'Preparing…' : hasFailed ? 'Retry' : 'Prepare briefing'}
        </Button>
      )}
      <p aria-live="polite" className={styles.progress}>
        {progress}
      </p>
      {children}
    </section>
  )
}
