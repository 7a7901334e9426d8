/*
 * Shows a usage report in a dialog and hands each wish of the user back to the caller through
 * callbacks. It keeps no report of its own, so a change of account or a refresh shows once new
 * props arrive. An error or a message stands above the report and does not replace it. The report
 * splits its windows into cards and rows, then adds extra usage and the activity of each period.
 * Percentages, signals and reset times come from the text helpers, so unknown figures read alike
 * throughout.
 */
import { RefreshCw } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import type {
  ExtraUsage,
  UsageAttribution,
  UsageReport,
  UsageWindow,
} from '../../../../../shared/records/runtimeStatus.ts'
import { AppDialog, DialogBody, DialogFooter, DialogHeader } from '../../elements/AppDialog.tsx'
import { Button } from '../../elements/Button.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { useTimeFormat } from '../../state/useTimeFormat.ts'
import { ProviderSelect } from '../ProviderSelect.tsx'
import { UsageBar } from './UsageBar.tsx'
import styles from './usage.module.css'
import {
  extraUsageTexts,
  percentage,
  primaryWindows,
  resetTime,
  usageSignal,
} from './usageTexts.ts'

interface Props {
  /**
   * While this is null the body shows a loading line, unless `loadError` is set.
   */
  usage: UsageReport | null
  refreshing: boolean
  /**
   * May stand together with a report: the notice is then shown above the figures, which stay
   * visible.
   */
  loadError: string | null
  providerId: string
  onProviderChange: (providerId: string) => void
  onRefresh: () => void
  onClose: () => void
}

/** All that a provider tells of the user's allowance. */
export function UsageDialog({
  usage,
  refreshing,
  loadError,
  providerId,
  onProviderChange,
  onRefresh,
  onClose,
}: Props) {
  // The dialog and its header must get the same id, because the dialog takes its accessible name
  // from the title that carries it.
  const titleId = useId()
  return (
    <AppDialog ariaLabelledBy={titleId} onRequestClose={onClose}>
      <DialogHeader
        eyebrow={usage?.providerDisplayName ?? 'AI provider'}
        title="AI usage"
        titleId={titleId}
        closeLabel="Close AI usage"
        onClose={onClose}
      >
        {usage?.subscriptionLabel}
      </DialogHeader>
      <DialogBody className={styles.details}>
        <ProviderSelect
          label="Usage account"
          value={providerId}
          offerSwitchAll={false}
          onChange={onProviderChange}
        />
        {loadError && <Notice tone="danger">{loadError}</Notice>}
        {usage?.message && <Notice>{usage.message}</Notice>}
        {usage ? (
          <Report usage={usage} />
        ) : (
          !loadError && <p role="status">Loading usage details…</p>
        )}
      </DialogBody>
      <DialogFooter>
        <Button
          icon={<RefreshCw size={16} aria-hidden />}
          busy={refreshing}
          disabled={refreshing}
          onClick={onRefresh}
        >
          {refreshing ? 'Refreshing…' : 'Refresh'}
        </Button>
        <Button kind="primary" onClick={onClose}>
          Done
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}

/**
 * Leaves out a whole section, heading included, when it has no entries. The footnote is there in
 * any case, and speaks of estimates only when there is attribution to which that applies.
 */
function Report({ usage }: { usage: UsageReport }) {
  const format = useTimeFormat()
  const { windows, extraUsage, attribution, experimental, generatedAt } = usage
  const primary = primaryWindows(usage)
  // The exact complement of `primaryWindows`: both go by the `primary` flag, so a window appears
  // either as a card or as a row, not twice and not nowhere.
  const others = windows.filter((window) => !window.primary)
  return (
    <>
      {primary.length > 0 && (
        <Section title="Current limits">
          <div className={styles.cards}>
            {primary.map((window) => (
              <LimitCard key={window.id} window={window} />
            ))}
          </div>
        </Section>
      )}
      {others.length > 0 && (
        <Section title="Other limits">
          <ul className={styles.rows}>
            {others.map(({ id, label, resetsAt, utilization }) => (
              <li key={id}>
                <span>{label}</span>
                <small>{resetText(resetTime(resetsAt, format))}</small>
                <strong data-signal={usageSignal(utilization)}>{percentage(utilization)}</strong>
              </li>
            ))}
          </ul>
        </Section>
      )}
      {extraUsage && <ExtraUsageSection extraUsage={extraUsage} />}
      {attribution.map((period) => (
        <AttributionSection key={period.id} period={period} />
      ))}
      <p className={styles.footnote}>
        Updated {format(generatedAt, 'dateTime')}.
        {attribution.length > 0 &&
          ' Activity details are estimated from this device and exclude other devices and web use.'}
        {experimental && ' Provider reporting is experimental and may occasionally be unavailable.'}
      </p>
    </>
  )
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.section}>
      <h3>{title}</h3>
      {children}
    </section>
  )
}

/**
 * Takes what `resetTime` returns, where null means that the provider gave no time.
 */
const resetText = (time: string | null) => (time ? `Resets ${time}` : 'Reset time unavailable')

/**
 * With a utilization of null the card reads "— used", its signal is neutral and the bar is drawn
 * with a width of 0%.
 */
function LimitCard({ window: { label, utilization, resetsAt } }: { window: UsageWindow }) {
  const format = useTimeFormat()
  return (
    <div className={styles.card} data-signal={usageSignal(utilization)}>
      <span>{label}</span>
      <strong>{percentage(utilization)} used</strong>
      <UsageBar utilization={utilization} />
      <small>{resetText(resetTime(resetsAt, format))}</small>
    </div>
  )
}

function ExtraUsageSection({ extraUsage }: { extraUsage: ExtraUsage }) {
  // `spent` is null when neither figure is known. The filter then drops it, so the line reads
  // "Off" and not "Off · ". `details` is an empty string when there is nothing to add, which hides
  // the small print.
  const { spent, details } = extraUsageTexts(extraUsage)
  return (
    <Section title="Extra usage">
      <p>{[extraUsage.enabled ? 'Enabled' : 'Off', spent].filter(Boolean).join(' · ')}</p>
      {details && <small>{details}</small>}
    </Section>
  )
}

function AttributionSection({ period }: { period: UsageAttribution }) {
  const { label, requestCount, sessionCount } = period
  // `toSorted` makes a new array, so the report in the props keeps its order. The largest share
  // comes first: 5, 40, 12 is listed as 40, 12, 5.
  const items = period.items.toSorted((a, b) => b.utilization - a.utilization)
  return (
    <Section title={label}>
      <p>
        {requestCount.toLocaleString()} requests · {sessionCount.toLocaleString()} sessions
      </p>
      {items.length === 0 && <small>No local attribution details.</small>}
      <ul className={styles.rows}>
        {items.map((item) => (
          <li key={`${item.kind} ${item.label}`}>
            <span>{item.label}</span>
            <small className={styles.kind}>{item.kind}</small>
            <strong>{percentage(item.utilization)}</strong>
          </li>
        ))}
      </ul>
    </Section>
  )
}
