import type { DiagnosticPreview, DiagnosticRecord } from '../../../../shared/records/diagnostics.ts'
import { Button } from '../elements/Button.tsx'
import styles from './DiagnosticsPreview.module.css'
import { formatBytes, formatTime } from './formatDiagnostics.ts'

interface Props {
  preview: DiagnosticPreview
  records: DiagnosticRecord[]
  offset: number
  busy: boolean
  onPage: (offset: number) => void
}

const pageSize = 50

/** All that an export of the log would tell somebody else. */
export function DiagnosticsPreview({ preview, records, offset, busy, onPage }: Props) {
  const { recordCount, omitted, dropped, omittedEnvironments } = preview
  const end = Math.min(offset + pageSize, recordCount)
  return (
    <div className={styles.preview}>
      <div>
        <strong>
          {recordCount.toLocaleString()} records · {formatBytes(preview.zipBytes)}
        </strong>
        <p>
          {formatTime(preview.oldestAt)} – {formatTime(preview.newestAt)}
        </p>
      </div>
      <p>
        Includes technical events and app/system versions. Excludes conversations, workspace files,
        screenshots, and crash dumps.
      </p>
      {preview.incomplete && (
        <p role="status">
          Coverage is incomplete. {omitted.toLocaleString()} records omitted from this snapshot;{' '}
          {dropped.toLocaleString()} dropped while logging.
        </p>
      )}
      {omittedEnvironments > 0 && (
        <p>{omittedEnvironments.toLocaleString()} older app/system version summaries omitted.</p>
      )}
      <details>
        <summary>App and system details</summary>
        <Json value={{ current: preview.environment, recorded: preview.recordedEnvironments }} />
      </details>
      <section className={styles.records} aria-label="Diagnostic records">
        {records.length === 0 && <p>No records in this period.</p>}
        {records.map((record) => (
          <details key={`${record.launchId} ${record.sequence}`}>
            <summary>
              <time dateTime={record.timestamp}>{formatTime(record.timestamp)}</time>
              <strong>{record.event}</strong>
              <span data-level={record.level}>{record.level}</span>
            </summary>
            <Json value={record} />
          </details>
        ))}
      </section>
      <nav className={styles.pages} aria-label="Diagnostic preview pages">
        <Button
          small
          disabled={busy || offset === 0}
          onClick={() => onPage(Math.max(0, offset - pageSize))}
        >
          Previous
        </Button>
        <span>
          {recordCount === 0
            ? '0 records'
            : `${(offset + 1).toLocaleString()}–${end.toLocaleString()} of ${recordCount.toLocaleString()}`}
        </span>
        <Button
          small
          disabled={busy || offset + pageSize >= recordCount}
          onClick={() => onPage(offset + pageSize)}
        >
          Next
        </Button>
      </nav>
    </div>
  )
}

const Json = ({ value }: { value: unknown }) => <pre>{JSON.stringify(value, null, 2)}</pre>
