/*
 * Renders one page of diagnostic records under a summary of the whole export: record count, zip
 * size, time span and gaps in coverage. The caller loads the records and owns the position; the
 * paging buttons only report the offset they want through `onPage`. Totals come from `preview`,
 * while `records` holds just the page on display.
 */
import type { DiagnosticPreview, DiagnosticRecord } from '../../../../shared/records/diagnostics.ts'
import { Button } from '../elements/Button.tsx'
import { Disclosure } from '../elements/Disclosure.tsx'
import { useTimeFormat } from '../state/useTimeFormat.ts'
import styles from './DiagnosticsPreview.module.css'
import { formatBytes } from './formatBytes.ts'

interface Props {
  preview: DiagnosticPreview
  records: DiagnosticRecord[]
  /**
   * Zero-based index of the page's first record; the page text shows it plus one.
   */
  offset: number
  /**
   * Disables both paging buttons, so that no further page is asked for meanwhile.
   */
  busy: boolean
  onPage: (offset: number) => void
}

/**
 * Has to match the number of records the caller loads per page, since the range text and both
 * buttons are worked out from it and not from `records.length`.
 */
const pageSize = 50

/** All that an export of the log would tell somebody else. */
export function DiagnosticsPreview({ preview, records, offset, busy, onPage }: Props) {
  // `omitted` and `dropped` appear only when `preview.incomplete` is set, whatever their values;
  // `omittedEnvironments` has a condition of its own.
  const { recordCount, omitted, dropped, omittedEnvironments } = preview
  const format = useTimeFormat()
  // Number of the page's last record, capped at the total. With 120 records and offset 100 it is
  // min(150, 120) = 120, so the text reads "101–120 of 120", and Next is disabled because 150 >=
  // 120.
  const end = Math.min(offset + pageSize, recordCount)
  return (
    <div className={styles.preview}>
      <div>
        <strong>
          {recordCount.toLocaleString()} records · {formatBytes(preview.zipBytes)}
        </strong>
        <p>
          {preview.oldestAt && preview.newestAt
            ? `${format(preview.oldestAt, 'exact')} – ${format(preview.newestAt, 'exact')}`
            : 'No retained records'}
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
      <Disclosure title="App and system details">
        <Json value={{ current: preview.environment, recorded: preview.recordedEnvironments }} />
      </Disclosure>
      <section className={styles.records} aria-label="Diagnostic records">
        {records.length === 0 && <p>No records in this period.</p>}
        {records.map((record) => (
          <Disclosure
            key={`${record.launchId} ${record.sequence}`}
            title={
              <>
                <time dateTime={record.timestamp}>{format(record.timestamp, 'exact')}</time>
                {record.event}
              </>
            }
            note={<span data-level={record.level}>{record.level}</span>}
          >
            {() => <Json value={record} />}
          </Disclosure>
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

/**
 * Keys whose value is undefined don't appear, as `JSON.stringify` leaves them out.
 */
const Json = ({ value }: { value: unknown }) => <pre>{JSON.stringify(value, null, 2)}</pre>
