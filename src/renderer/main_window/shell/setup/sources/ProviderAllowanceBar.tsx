/*
 * Shows how much of the user's AI plan is used, for one provider or for those of the set-up. The
 * reports are read at once and again at a one-minute interval, then drawn as one block per
 * provider with a line for each usage window. If a read fails while earlier reports are at hand,
 * those stay visible and are marked as out of date; only without any reports does the failure text
 * take their place.
 */
import { providerDisplayName } from '../../../../../shared/records/aiProviders.ts'
import { defaultRunProfile } from '../../../../../shared/records/runProfiles.ts'
import type { UsageReport, UsageWindow } from '../../../../../shared/records/runtimeStatus.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { ProgressLine } from '../../elements/ProgressLine.tsx'
import { useSharedNow } from '../../helpers/useSharedNow.ts'
import { useRefreshed } from '../../state/useRefreshed.ts'
import { useTimeFormat } from '../../state/useTimeFormat.ts'
import styles from './ProviderAllowanceBar.module.css'

interface Props {
  /** Without it, all providers that the set-up works with. */
  providerId?: string
}

const minute = 60_000

/** How much of the user's plan is used, so that they can judge what a review will cost. */
export function ProviderAllowanceBar({ providerId }: Props) {
  const { value: reports, failure } = useRefreshed(
    `allowance ${providerId ?? 'setup'}`,
    () => readReports(providerId),
    { stateIntervalMs: minute },
  )
  // Stays undefined without a provider, and the title then falls back to a general one. In that
  // case each report carries its own provider's name instead.
  const name = providerId && providerDisplayName(providerId)
  return (
    <section className={styles.allowance} aria-label="AI plan usage">
      <strong className={styles.title}>{name ?? 'AI'} plan usage</strong>
      {reports ? (
        reports.map((report) => (
          <Report
            key={report.providerId}
            report={report}
            isNamed={!providerId}
            hasFailed={failure !== null}
          />
        ))
      ) : (
        <p>
          {failure
            ? 'Usage unavailable. Your review controls still work.'
            : 'Checking plan allowance…'}
        </p>
      )}
      {reports?.some(isTelling) && <p>Account-wide allowance, including use outside Tavrin.</p>}
    </section>
  )
}

/**
 * Gives a list in both cases, so that the drawing code needs no special case for one provider. A
 * report for a provider other than the one asked for is dropped, which leaves the list empty.
 */
async function readReports(providerId: string | undefined) {
  if (!providerId) return BridgeClient.setupUsage()
  const report = await BridgeClient.runtimeUsage(false, defaultRunProfile(providerId))
  return [report].filter((each) => each.providerId === providerId)
}

/**
 * A report that is ready but has no windows has no numbers to show, so it is treated like an
 * unavailable one.
 */
const isTelling = ({ status, windows }: UsageReport) => status === 'ready' && windows.length > 0

interface ReportProps {
  report: UsageReport
  isNamed: boolean
  hasFailed: boolean
}

function Report({ report, isNamed, hasFailed }: ReportProps) {
  const format = useTimeFormat()
  const { providerDisplayName: name, generatedAt, windows } = report
  // Old means more than two minutes, twice the refresh interval, or that the latest read failed. A
  // report of 90 seconds is still current unless that read failed.
  const isOld = useSharedNow() - Date.parse(generatedAt) > 2 * minute || hasFailed
  return (
    <div className={styles.report}>
      {isNamed && <strong>{name}</strong>}
      {isTelling(report) ? (
        <>
          {isOld && <p>Usage is out of date. Last checked {format(generatedAt, 'weekdayTime')}.</p>}
          <ul>
            {windows.map((window) => (
              <Allowance key={window.id} provider={name} window={window} />
            ))}
          </ul>
        </>
      ) : (
        <p>Usage unavailable for this connection.</p>
      )}
    </div>
  )
}

/**
 * Utilization is a percentage, while the progress line gets a fraction: 42.4 shows as 42% used and
 * 58% remaining, with a line at 0.424. Null means unknown and draws no line; 0 is a real value and
 * does.
 */
function Allowance({ provider, window }: { provider: string; window: UsageWindow }) {
  const format = useTimeFormat()
  const { label, utilization, resetsAt } = window
  return (
    <li>
      <span>{label}</span>
      <span>
        {utilization === null
          ? 'Usage unavailable'
          : `${Math.round(utilization)}% used · ${Math.round(100 - utilization)}% remaining`}
      </span>
      {utilization !== null && (
        <ProgressLine label={`${provider} ${label} used`} value={utilization / 100} />
      )}
      <small>
        {resetsAt ? `Resets ${format(resetsAt, 'weekdayTime')}` : 'Reset time unavailable'}
      </small>
    </li>
  )
}
