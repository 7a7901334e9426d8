/*
 * Offers a full backup, a restore and a memory export, and reports on whichever was started. All
 * three share one useBackup, whose isRunning disables their buttons together, so no second
 * operation can be started from here during the first. The area below shows a single thing at a
 * time: a result if there is one, otherwise the progress.
 */
import { Archive, RotateCcw, Upload } from 'lucide-react'
import { type ReactNode, useRef } from 'react'
import type { BackupProgress } from '../../../../shared/records/backups.ts'
import { Button } from '../elements/Button.tsx'
import { Notice } from '../elements/Notice.tsx'
import { ProgressLine } from '../elements/ProgressLine.tsx'
import { SettingsSection } from '../elements/SettingsSection.tsx'
import styles from './BackupSettings.module.css'
import { useBackup } from './useBackup.ts'

export function BackupSettings() {
  const backup = useBackup()
  const { isRunning, progress, result, cancel, createBackup, restore, exportMemory } = backup
  // Set when the result concerns another workspace; only then does the notice get a button, which
  // opens that workspace by its folder.
  const other = result?.other
  return (
    <SettingsSection
      title="Data & backup"
      summary="Workspace, conversations, and portable memory exports"
    >
      <Operation
        title="Full workspace backup"
        text="Restorable snapshot of memory, source documents, conversations, evidence, receipts, and recoverable trash. Contains private content; store the backup securely."
      >
        <Button
          kind="primary"
          icon={<Archive size={16} aria-hidden />}
          disabled={isRunning}
          onClick={createBackup}
        >
          Create full backup
        </Button>
      </Operation>
      <Operation
        title="Restore full workspace"
        text="Validate every entry and checksum, then restore into a new or empty folder. Conversation history is re-encrypted for this computer."
      >
        <Button icon={<RotateCcw size={16} aria-hidden />} disabled={isRunning} onClick={restore}>
          Restore backup
        </Button>
      </Operation>
      <Operation
        title="Memory export"
        text="Portable vault and document provenance inventory. Document binaries are excluded, so this export is not restorable."
      >
        <Button icon={<Upload size={16} aria-hidden />} disabled={isRunning} onClick={exportMemory}>
          Export memory
        </Button>
      </Operation>
      <div className={styles.news}>
        {result ? (
          <Notice
            tone="good"
            action={
              other && (
                <Button small onClick={() => backup.open(other.folder)}>
                  Open {other.name} workspace
                </Button>
              )
            }
          >
            {result.text}
          </Notice>
        ) : (
          progress && (
            <OperationProgress progress={progress} isRunning={isRunning} onCancel={cancel} />
          )
        )}
      </div>
    </SettingsSection>
  )
}

interface OperationProps {
  title: string
  text: string
  children: ReactNode
}

/**
 * Lays out one row of text with its button. The button comes in as children, so the parent keeps
 * hold of its handler and of when it is disabled.
 */
function Operation({ title, text, children }: OperationProps) {
  return (
    <div className={styles.operation}>
      <div>
        <strong>{title}</strong>
        <p>{text}</p>
      </div>
      {children}
    </div>
  )
}

interface ProgressProps {
  /**
   * The last report received; it can outlive the operation, which is why isRunning is passed
   * beside it.
   */
  progress: BackupProgress
  isRunning: boolean
  onCancel: () => void
}

function OperationProgress({ progress, isRunning, onCancel }: ProgressProps) {
  // The files feed the count and the bytes feed the bar. While copying, 50 of 200 bytes give a
  // share of 0.25. In other phases, or with a total of 0, the share is undefined, which also
  // avoids dividing by zero.
  const { phase, currentPath, completedFiles, totalFiles, completedBytes, totalBytes } = progress
  const hasEnded = phase === 'completed' || phase === 'cancelled'
  // Needs both signs, since the last phase alone can't tell that an operation broke off. 'copying'
  // while running shows the bar, the path and Cancel; 'copying' no longer running shows "Stopped";
  // 'completed' shows neither, whatever isRunning says.
  const isUnderWay = isRunning && !hasEnded
  // Of the bytes: one film takes as long as thousands of notes.
  const share = phase === 'copying' && totalBytes ? completedBytes / totalBytes : undefined
  // The whole progress line, which takes the focus from the Cancel button. Its tabIndex of -1 lets
  // code focus it without making it a stop for the Tab key.
  const place = useRef<HTMLDivElement>(null)
  const cancel = () => {
    // The button goes away when the operation ends, and the focus must not go with it.
    place.current?.focus()
    // Nothing is hidden here: the button leaves only when new props say that the operation has
    // ended.
    onCancel()
  }
  return (
    <div ref={place} className={styles.progress} role="status" tabIndex={-1}>
      {isUnderWay && <ProgressLine value={share} label="Progress" />}
      <div className={styles.phase}>
        <strong>{phase}</strong>
        {isUnderWay && <small>{currentPath ?? 'Finalizing verified output'}</small>}
        {!isRunning && !hasEnded && <small>Stopped</small>}
      </div>
      <span>
        {completedFiles.toLocaleString()} / {totalFiles.toLocaleString()}
      </span>
      {isUnderWay && (
        <Button small onClick={cancel}>
          Cancel
        </Button>
      )}
    </div>
  )
}
