/*
 * Offers the actions that concern all findings: cancel, cleanup, AI review, scan and export. The
 * health object holds the state and does the work, while this component decides from the counts
 * and the running action which buttons exist and which are disabled. Only the open state of the
 * export dialog is kept here.
 */
import { Ellipsis, FileText, ScanSearch, Sparkles, Wrench } from 'lucide-react'
import { useState } from 'react'
import type { HealthCounts } from '../../../shared/records/memoryHealth.ts'
import { Button } from '../shell/elements/Button.tsx'
import { IconButton } from '../shell/elements/IconButton.tsx'
import { Menu } from '../shell/elements/Menu.tsx'
import styles from './HealthActions.module.css'
import { HealthExportDialog } from './HealthExportDialog.tsx'
import type { MemoryHealth } from './useMemoryHealth.ts'

interface Props {
  health: MemoryHealth
  counts: HealthCounts | undefined
}

/** What can be done about all findings at once. */
export function HealthActions({ health, counts }: Props) {
  // The dialog is mounted only while this is true, so each opening starts with fresh state and a
  // new preview.
  const [isExporting, setExporting] = useState(false)
  const { running, cleanup, progress } = health
  // Until the counts arrive both are 0, which hides the cleanup and review buttons instead of
  // offering work that may not exist.
  const { certain = 0, candidate = 0 } = counts ?? {}
  // Any running action blocks cleanup, review and scan. The export stays available, and a queued
  // or running cleanup disables the review button as well.
  const isBusy = running !== null
  return (
    <>
      {(progress || cleanup) && (
        <Button className={styles.cancel} onClick={health.cancel}>
          Cancel
        </Button>
      )}
      {certain > 0 && (
        <Button
          icon={<Wrench size={16} aria-hidden />}
          busy={running === 'clean'}
          disabled={isBusy}
          onClick={health.cleanUp}
        >
          {running === 'clean' ? 'Cleaning safely…' : 'Run safe cleanup'}
        </Button>
      )}
      {certain + candidate > 0 && (
        <Button
          kind="primary"
          icon={<Sparkles size={16} aria-hidden />}
          disabled={isBusy || cleanup !== null}
          onClick={health.reviewAll}
        >
          {reviewLabel(health)}
        </Button>
      )}
      <Menu
        label="More Memory Health actions"
        align="end"
        items={[
          {
            label: running === 'scan' ? 'Scanning…' : 'Run scan',
            icon: <ScanSearch size={16} />,
            disabled: isBusy,
            onChoose: health.scan,
          },
          {
            label: 'Preview export',
            icon: <FileText size={16} />,
            onChoose: () => setExporting(true),
          },
        ]}
        renderButton={(button) => (
          <IconButton
            {...button}
            label="More Memory Health actions"
            icon={<Ellipsis size={18} />}
          />
        )}
      />
      {isExporting && <HealthExportDialog onClose={() => setExporting(false)} />}
    </>
  )
}

function reviewLabel({ cleanup, running, canRetryReview }: MemoryHealth) {
  if (cleanup === 'queued') return 'Queued'
  if (cleanup === 'running') return 'Resolving with AI…'
  // Besides 'scan' and 'clean', running holds 'all' or the fingerprint of the one finding under
  // review, so whatever is left here counts as a review. A new kind of action would need its own
  // exception in this line.
  if (running && running !== 'scan' && running !== 'clean') return 'Reviewing…'
  return canRetryReview ? 'Retry review' : 'Resolve with AI'
}
