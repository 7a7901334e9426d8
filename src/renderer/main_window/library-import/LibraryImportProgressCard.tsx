/*
 * Draws one snapshot of an import's progress: heading, figures, progress line, stages and current
 * item. The phase decides which parts and which button appear, while pausing and resuming are left
 * to the object passed in as own. The card keeps no state itself, so what it shows changes only
 * with its props.
 */
import { Check, LoaderCircle } from 'lucide-react'
import type { LibraryImportProgress } from '../../../shared/records/libraryImports.ts'
import { Button } from '../shell/elements/Button.tsx'
import { ProgressLine } from '../shell/elements/ProgressLine.tsx'
import { formatImportDuration, importFraction, libraryImportPhaseTitle } from './importTexts.ts'
import styles from './LibraryImport.module.css'
import type { LibraryImport } from './useLibraryImport.ts'

/**
 * The order matters: currentStage returns an index into this list.
 */
const stages = ['Copy files', 'Add memory', 'Finish']

/**
 * The actions and whether they are running come from own; the figures come from progress.
 */
interface Props {
  own: LibraryImport
  progress: LibraryImportProgress
}

/** How far an import is. Its lines keep their places, whatever they say. */
export function LibraryImportProgressCard({ own, progress }: Props) {
  const { phase, detail, completedFiles, totalFiles, etaSeconds, currentPath } = progress
  // A missing count is taken as 0, which hides the line about items to review.
  const { remainingExceptions = 0 } = progress
  const title = libraryImportPhaseTitle[phase]
  // This may be undefined; a dash then stands in place of the number, and the progress line gets
  // no value. A fraction of 0.426 shows as 43%.
  const fraction = importFraction(progress)
  const isPaused = phase === 'paused'
  // Scanning and undoing have neither stages nor a Pause button. Preparing and paused show the
  // stages, but no Pause; paused offers Resume instead.
  const isImporting = phase !== 'scanning' && phase !== 'undoing'
  const files = `${completedFiles.toLocaleString()} of ${totalFiles.toLocaleString()} files`
  return (
    <section className={styles.progress} aria-live="polite" aria-label="Import progress">
      <header>
        {!isPaused && <LoaderCircle className={styles.turning} size={20} aria-hidden />}
        <div>
          <h2>{title}</h2>
          <p>{detail}</p>
        </div>
        {isImporting && phase !== 'preparing' && !isPaused && (
          <Button busy={own.isPausing} disabled={own.isPausing} onClick={own.pause}>
            Pause
          </Button>
        )}
        {isPaused && (
          <Button
            kind="primary"
            busy={own.running === 'resume'}
            disabled={own.running !== null}
            onClick={() => own.resume(progress.batchId)}
          >
            Resume
          </Button>
        )}
      </header>
      <div className={styles.figures}>
        <strong>{fraction === undefined ? '—' : Math.round(fraction * 100)}%</strong>
        <span>
          {files}
          {etaSeconds && !isPaused ? ` · about ${formatImportDuration(etaSeconds)} remaining` : ''}
        </span>
      </div>
      <ProgressLine label={title} value={fraction} />
      {isImporting && (
        <ol className={styles.stages} aria-label="Import stages">
          {stages.map((stage, index) => {
            // While extracting, the current stage is 2: the first two stages get a check mark, and
            // "Finish" is marked as the current step.
            const isDone = index < currentStage(phase)
            return (
              <li
                key={stage}
                data-done={isDone || undefined}
                aria-current={index === currentStage(phase) ? 'step' : undefined}
              >
                {isDone ? <Check size={14} aria-hidden /> : <span aria-hidden>{index + 1}</span>}
                {stage}
                {isDone && <span className="visuallyHidden"> complete</span>}
              </li>
            )
          })}
        </ol>
      )}
      <dl className={styles.current}>
        <dt>{currentPath ? 'Current item' : 'Status'}</dt>
        <dd>{currentPath ?? detail}</dd>
      </dl>
      {remainingExceptions > 0 && (
        <p className={styles.remaining}>
          {remainingExceptions === 1
            ? '1 item needs review after import'
            : `${remainingExceptions.toLocaleString()} items need review after import`}
        </p>
      )}
    </section>
  )
}

/**
 * The phases that aren't named here count as the first stage. It never returns 3, so "Finish" is
 * never checked off in this list.
 */
function currentStage(phase: LibraryImportProgress['phase']) {
  if (phase === 'cataloging') return 1
  return phase === 'extracting' || phase === 'analyzing' ? 2 : 0
}
