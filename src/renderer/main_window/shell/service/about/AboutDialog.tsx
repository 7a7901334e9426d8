/*
 * Shows either the application's details or its release notes in one dialog. Which of them is
 * shown comes in with the information, so the button for the release notes merely asks the parent
 * to change the view. The dialog stays mounted through that change, which is why an effect has to
 * reset its scroll position and focus.
 */
import { useEffect, useId, useRef } from 'react'
import type { ApplicationInformation } from '../../../../../shared/records/applicationInformation.ts'
import { AppDialog, DialogFooter, DialogHeader } from '../../elements/AppDialog.tsx'
import { BrandMark } from '../../elements/BrandMark.tsx'
import { Button } from '../../elements/Button.tsx'
import styles from './AboutDialog.module.css'
import { ReleaseHistory } from './ReleaseHistory.tsx'

interface Props {
  information: ApplicationInformation
  onClose: () => void
  onReleaseNotes: () => void
}

export function AboutDialog({ information, onClose, onReleaseNotes }: Props) {
  const { view, isPackaged, about } = information
  const { applicationName, applicationVersion, copyright } = about
  // Any view other than "about" shows the release notes.
  const isAbout = view === 'about'
  // Ties the dialog's accessible name to the title in its header, which changes with the view.
  const titleId = useId()
  const closeButton = useRef<HTMLButtonElement>(null)
  // Both views share this one section, so its element, and with it the scroll position, outlasts a
  // change of view.
  const content = useRef<HTMLElement>(null)

  // The button that led to another view is gone, and that view starts at its top.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    // Both refs are set by now, since the section and the close button are rendered in either view
    // and effects run after that. This also runs when the dialog first opens.
    content.current!.scrollTop = 0
    closeButton.current!.focus()
  }, [view])

  return (
    <AppDialog
      ariaLabelledBy={titleId}
      size={isAbout ? 'small' : 'medium'}
      initialFocusRef={closeButton}
      onRequestClose={onClose}
    >
      <DialogHeader
        eyebrow={isAbout ? 'HALDRIN' : applicationName}
        title={isAbout ? `About ${applicationName}` : 'Release notes'}
        titleId={titleId}
        closeLabel={isAbout ? 'Close About' : 'Close release notes'}
        closeRef={closeButton}
        onClose={onClose}
      >
        v{applicationVersion}
        {!isPackaged && ' · Development build'}
      </DialogHeader>
      <section
        ref={content}
        className={styles.content}
        aria-label={isAbout ? 'Application details' : 'Release history'}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
        tabIndex={0}
      >
        {isAbout ? (
          <div className={styles.about}>
            <BrandMark size={72} />
            {copyright && <p>{copyright}</p>}
            <Button onClick={onReleaseNotes}>Release notes</Button>
          </div>
        ) : (
          <ReleaseHistory version={applicationVersion} isPackaged={isPackaged} />
        )}
      </section>
      <DialogFooter>
        <span className={styles.origin}>
          {isAbout ? 'Tavrin' : 'Included with this app · Available offline'}
        </span>
        <Button kind="primary" onClick={onClose}>
          Done
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}
