/*
 * Lists the release notes for the running version, followed by the earlier releases as sections to
 * unfold. releaseNotesFor splits the notes into the current one and the previous ones; the current
 * one may be absent, and a sentence then takes its place.
 */
import { useId } from 'react'
import { Disclosure } from '../../elements/Disclosure.tsx'
import { formatTime } from '../../helpers/formatTime.ts'
import styles from './ReleaseHistory.module.css'
import { ReleaseNoteCard } from './ReleaseNoteCard.tsx'
import { releaseNotesFor } from './releaseNotesFor.ts'

interface Props {
  version: string
  isPackaged: boolean
}

export function ReleaseHistory({ version, isPackaged }: Props) {
  const { current, previous } = releaseNotesFor(version)
  // Names the section of previous releases after its heading.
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
            <Disclosure
              key={note.version}
              title={`v${note.version}`}
              note={formatTime(note.date!, 'longDate')}
            >
              <ReleaseNoteCard note={note} />
            </Disclosure>
          ))}
        </section>
      )}
    </div>
  )
}

/**
 * A note without a date counts as unreleased: in a packaged app it reads "Release candidate", in a
 * development build "In development".
 */
function releaseBadge(isReleased: boolean, isPackaged: boolean) {
  if (isReleased) return isPackaged ? 'Installed' : 'Base release'
  return isPackaged ? 'Release candidate' : 'In development'
}
