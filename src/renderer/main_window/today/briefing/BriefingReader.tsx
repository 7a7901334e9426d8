/*
 * Shows one meeting: its time, place, people and summary, then the prepared text, then the
 * sources. The evidence of the whole briefing is first narrowed to that of the meeting, and this
 * one list serves both the markers in the text and the numbered list below it. Among several
 * meetings the element is the panel of a tab; alone it is a region named by its own title.
 */
import { MapPin } from 'lucide-react'
import { useId, useMemo } from 'react'
import type { BriefingEvidence, BriefingMeeting } from '../../../../shared/records/briefing.ts'
import { MarkdownView } from '../../shell/reader/MarkdownView.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { attendeeName } from '../session/attendeeName.ts'
import styles from './BriefingReader.module.css'
import { BriefingSource } from './BriefingSource.tsx'
import { numberEvidenceMarkers } from './numberEvidenceMarkers.ts'

interface Props {
  date: string
  meeting: BriefingMeeting
  /** That of the whole briefing. */
  evidence: readonly BriefingEvidence[]
  /** It is one of several, and named by its tab. */
  hasTab: boolean
}

/** What was prepared for one meeting. */
export function BriefingReader({ date, meeting, evidence, hasTab }: Props) {
  const format = useTimeFormat()
  const titleId = useId()
  const { meetingId, title, location, attendees, summary, evidenceIds, briefMarkdown } = meeting
  // Keeps the order of the briefing's evidence, not that of evidenceIds: with evidence a, b, c and
  // the ids c, a, the sources are a and c, numbered 1 and 2. An id without evidence gives no
  // source.
  const sources = useMemo(
    () => evidence.filter(({ evidenceId }) => evidenceIds.includes(evidenceId)),
    [evidence, evidenceIds],
  )
  // Takes the very list that is shown below. With another order or filter here, the markers could
  // no longer agree with the numbers of the sources.
  const markdown = useMemo(
    () => numberEvidenceMarkers(briefMarkdown, sources),
    [briefMarkdown, sources],
  )
  // These ids follow the name "briefing" and the meetingId that MeetingAgendaTabs gives to Tabs,
  // so they must change together. Without a tab there is nothing to refer to, and the heading
  // names the region instead.
  const place = hasTab
    ? { id: 'briefing-panel', role: 'tabpanel', 'aria-labelledby': `briefing-${meetingId}` }
    : { role: 'region', 'aria-labelledby': titleId }
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the text is read with the keys that scroll.
    <div {...place} tabIndex={0} className={styles.reader}>
      <header>
        <p className={styles.when}>
          <span>
            {format(meeting.startsAt, 'clockTime')}–{format(meeting.endsAt, 'clockTime')}
          </span>
          {location && (
            <span>
              <MapPin size={15} aria-hidden />
              {location}
            </span>
          )}
        </p>
        <h2 id={titleId} dir="auto">
          {title}
        </h2>
        <p className={styles.people} title={attendees.join(', ')}>
          {attendees.map((person) => attendeeName(meeting, person)).join(', ')}
        </p>
        <p className={styles.summary} dir="auto">
          {summary}
        </p>
        {meeting.preparation?.status === 'retry' && (
          <p role="status" className={styles.retry}>
            This meeting’s preparation needs another attempt. Saved information has been kept.
          </p>
        )}
      </header>
      <section aria-label="Meeting preparation">
        <h3 className={styles.part}>Meeting preparation</h3>
        <MarkdownView markdown={markdown} linkBehavior="inert" />
      </section>
      {sources.length > 0 && (
        <section aria-label="Sources">
          <h3 className={styles.part}>Sources</h3>
          <ol className={styles.sources}>
            {sources.map(({ evidenceId, label }, index) => (
              <li key={evidenceId}>
                <BriefingSource
                  date={date}
                  evidenceId={evidenceId}
                  number={index + 1}
                  label={label}
                />
              </li>
            ))}
          </ol>
        </section>
      )}
    </div>
  )
}
