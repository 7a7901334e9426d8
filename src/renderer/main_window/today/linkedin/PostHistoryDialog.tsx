/*
 * Shows what was observed of one post over time: its latest figures, a growth chart and a table.
 * The dialog picks the post's observations out of the account and sorts them once, oldest first;
 * the chart takes them in that order, the table reversed. The comparison under the latest figures
 * is worked out anew on each render, whereas the table shows what was recorded with each
 * observation.
 */
import { ExternalLink } from 'lucide-react'
import { impressionBand } from '../../../../shared/linkedin/impressionBand.ts'
import {
  type ContentPulseAccount,
  type ContentPulseView,
  latestPostObservation,
  type PulseObservation,
  type PulsePost,
} from '../../../../shared/records/contentPulse.ts'
import { AppDialog, DialogBody, DialogHeader } from '../../shell/elements/AppDialog.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { GrowthChart } from './GrowthChart.tsx'
import styles from './pulse.module.css'
import { comparisonBasisText, formatPulseMetric, pulseDateText } from './pulseTexts.ts'

interface Props {
  post: PulsePost
  /**
   * Holds the observations of its other posts too, which the comparison needs and the dialog
   * filters out.
   */
  account: ContentPulseAccount
  view: Pick<ContentPulseView, 'settings' | 'timezone'>
  /** Why the post could not be opened. */
  error: string | null
  /**
   * Opening is left to the caller, whose failure comes back through error.
   */
  onOpen: () => void
  onClose: () => void
}

/** All that was observed of one post. */
export function PostHistoryDialog({ post, account, view, error, onOpen, onClose }: Props) {
  // The filter makes a new array, so sorting in place leaves the account's own list untouched.
  // Parsed times are compared, not their text, so the notation of a timestamp does not affect the
  // order.
  const observations = account.observations
    .filter(({ postId }) => postId === post.id)
    .sort((a, b) => Date.parse(a.observedAt) - Date.parse(b.observedAt))
  // Missing when the post has no observation; the figures are then left out.
  const latest = latestPostObservation(account, post.id)
  // The chart draws impressions, and growth takes two points at least. Of five observations with
  // two measured, the chart gets two and the table all five; with one or none measured, a sentence
  // takes the chart's place.
  const measured = observations.filter(({ impressions }) => impressions)
  // Either form of the date is enough. Without both, the header says so and pulseDateText is not
  // called.
  const isDated = post.publishedDate || post.publishedAt
  return (
    <AppDialog ariaLabel={post.topic} size="large" onRequestClose={onClose}>
      <DialogHeader title={post.topic} closeLabel="Close post history" onClose={onClose}>
        Published {isDated ? pulseDateText(post, view.timezone) : 'date unavailable'}
      </DialogHeader>
      <DialogBody>
        {error && <Notice tone="danger">{error}</Notice>}
        <Button
          className={styles.open}
          icon={<ExternalLink size={16} aria-hidden />}
          onClick={onOpen}
        >
          Open in LinkedIn
        </Button>
        {latest && <LatestFigures post={post} account={account} view={view} latest={latest} />}
        {measured.length > 1 ? (
          <GrowthChart observations={measured} />
        ) : (
          <p>
            {measured.length
              ? 'One observation recorded. Growth history will appear after the next measurement.'
              : 'Impressions have not been observed yet.'}
          </p>
        )}
        <ObservationTable observations={observations.toReversed()} />
      </DialogBody>
    </AppDialog>
  )
}

interface FigureProps extends Pick<Props, 'post' | 'account' | 'view'> {
  latest: PulseObservation
}

function LatestFigures({ post, account, view, latest }: FigureProps) {
  const { settings: preferences, timezone } = view
  // Compared as of now, so the band can differ from the one the table shows for the same
  // observation.
  const comparison = impressionBand(
    account,
    { post, observation: latest, preferences, asOf: new Date().toISOString() },
    timezone,
  )
  // Basis and baseline can each be absent, and their part of the sentence goes with them. The
  // baseline is tested against null, so a median of 0 is still shown. A baseline of 850 from 6
  // posts gives "median 850 impressions from 6 other posts".
  const { band, basis, baseline, sampleSize } = comparison
  return (
    <div>
      <dl className={styles.metrics} aria-label="Latest observed metrics">
        {(['impressions', 'comments', 'reactions', 'reposts'] as const).map((name) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{formatPulseMetric(latest[name])}</dd>
          </div>
        ))}
      </dl>
      <p className={styles.note}>
        Current comparison: {band}
        {basis && ` · ${comparisonBasisText(comparison)}`}
        {basis === 'historical-total' && ' (not age-adjusted)'}
        {baseline !== null &&
          ` · median ${baseline.toLocaleString()} impressions from ${sampleSize} other posts`}
      </p>
    </div>
  )
}

/**
 * Draws the rows in the order given, so newest first is up to the caller.
 */
function ObservationTable({ observations }: { observations: PulseObservation[] }) {
  const format = useTimeFormat()
  return (
    <section className={styles.history}>
      <h3>Observation history</h3>
      <ScrollArea role="region" aria-label="Post observation history" className={styles.scroller}>
        <table className={styles.table}>
          <caption className="visuallyHidden">Post observations</caption>
          <thead>
            <tr>
              <th scope="col">Observed</th>
              <th scope="col">Impressions</th>
              <th scope="col">Comments</th>
              <th scope="col">Reactions</th>
              <th scope="col">Reposts</th>
              <th scope="col">Band change</th>
              <th scope="col">Comparison recorded</th>
            </tr>
          </thead>
          <tbody>
            {observations.map((observation) => {
              // The operation's id is the row key, so one operation may give a post only one
              // observation.
              const { operationId, observedAt, band, previousBand, comparison } = observation
              // A first observation has no earlier band to differ from and gets a dash, as does an
              // unchanged one. A band that was lost counts as a change and reads "Unavailable"
              // after the arrow.
              const hasChanged = previousBand && previousBand !== band
              return (
                <tr key={operationId}>
                  <td>{format(observedAt, 'dateTime')}</td>
                  <td>{formatPulseMetric(observation.impressions)}</td>
                  <td>{formatPulseMetric(observation.comments)}</td>
                  <td>{formatPulseMetric(observation.reactions)}</td>
                  <td>{formatPulseMetric(observation.reposts)}</td>
                  <td>{hasChanged ? `${previousBand} → ${band ?? 'Unavailable'}` : '—'}</td>
                  <td>{comparison ? comparisonBasisText(comparison) : '—'}</td>
                </tr>
              )
            })}
          </tbody>
        </table>
      </ScrollArea>
    </section>
  )
}
