import { ChevronRight } from 'lucide-react'
import { useId } from 'react'
import styles from './ReleaseHistory.module.css'
import { ReleaseNoteCard } from './ReleaseNoteCard.tsx'
import { formatReleaseDate, releaseNotesFor } from './releaseNotesFor.ts'

interface Props {
  version: string
  isPackaged: boolean
}

export function ReleaseHistory({ version, isPackaged }: Props) {
  const { current, previous } = releaseNotesFor(version)
  const headingId = useId()
  return (
    <div className={styles.history}>
      {current ? (
        <ReleaseNoteCard note={current} badge={releaseBadge(current.date !== null, isPackaged)} />
      ) : (
        <p>Release notes for v{version} are not included in this build.</p>
      )}
      {previous.length > 0 && (
        <section aria-labelledby={headingId}>
          <h3 id={headingId}>Previous releases</h3>
          {previous.map((note) => (
            <details key={note.version}>
              <summary>
                <ChevronRight size={16} aria-hidden />
                <strong>v{note.version}</strong>
                <span>{formatReleaseDate(note.date!)}</span>
              </summary>
              <ReleaseNoteCard note={note} />
            </details>
          ))}
        </section>
      )}
    </div>
  )
}

function releaseBadge(isReleased: boolean, isPackaged: boolean) {
  if (isReleased) return isPackaged ? 'Installed' : 'Base release'
  return isPackaged ? 'Release candidate' : 'In development'
}
