/*
 * Renders one release note as an article: version, optional badge and date first, then the title
 * and a list for each section. It keeps no state; the caller picks the note and the badge.
 */
import { StatusPill } from '../../elements/StatusPill.tsx'
import { formatTime } from '../../helpers/formatTime.ts'
import styles from './ReleaseNoteCard.module.css'
import { type ReleaseNote, releaseSectionTitles } from './ReleaseNotes.ts'

interface Props {
  note: ReleaseNote
  badge?: string
}

/**
 * Kinds and item texts serve as React keys, so neither may repeat within its list.
 */
export function ReleaseNoteCard({ note, badge }: Props) {
  const { version, date, title, sections } = note
  return (
    <article className={styles.note} aria-label={`Version ${version}`}>
      <header>
        <strong>v{version}</strong>
        {badge && <StatusPill tone="accent">{badge}</StatusPill>}
        <span>{date ? formatTime(date, 'longDate') : 'Draft notes · Not yet released'}</span>
      </header>
      <h3>{title}</h3>
      {sections.map(({ kind, items }) => (
        <section key={kind}>
          <h4>{releaseSectionTitles[kind]}</h4>
          <ul>
            {items.map((item) => (
              <li key={item}>{item}</li>
            ))}
          </ul>
        </section>
      ))}
    </article>
  )
}
