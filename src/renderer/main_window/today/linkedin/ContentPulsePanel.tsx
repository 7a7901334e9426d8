/*
 * Draws the panel that reports how the posts of one LinkedIn account perform. ContentPulsePanel
 * takes the stored view from the shared controls, condenses the first account into a summary and
 * hands both down to the header actions, the state lines and the results. It alone keeps which
 * post is selected and whether the history is open; a selection travels up from the chart, the
 * table or the history as a post id. Loading and a switched-off review are settled by early
 * returns, so the parts further down can count on a loaded view and status.
 */
import { History, LoaderCircle, RefreshCw, Settings } from 'lucide-react'
import { type ReactNode, useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import {
  type ContentPulseSummary,
  type SummarizedPost,
  summarizeContentPulse,
} from '../../../../shared/linkedin/summarizeContentPulse.ts'
import {
  type ContentPulseAccount,
  type ContentPulseView,
  ImpressionBands,
} from '../../../../shared/records/contentPulse.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { PageLink } from '../../shell/elements/PageLink.tsx'
import { countLabel } from '../../shell/helpers/countLabel.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'
import { useSharedNow } from '../../shell/helpers/useSharedNow.ts'
import { ReviewInWorkLink } from '../../shell/routines/ReviewInWorkLink.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { useReportPanelEmpty } from '../panel/PanelFrameContext.ts'
import { PanelHeaderActions } from '../panel/PanelHeaderActions.tsx'
import { BandSwatch } from './BandSwatch.tsx'
import { ContentHistoryDialog } from './ContentHistoryDialog.tsx'
import { ImpressionsChart } from './ImpressionsChart.tsx'
import { historyPath, postsSettingsPath } from './linkedInPaths.ts'
import { PostHistoryDialog } from './PostHistoryDialog.tsx'
import styles from './pulse.module.css'
import {
  comparisonBasisText,
  contentPulseActivityText,
  formatPulseMetric,
  pulseDateText,
  signedNumber,
} from './pulseTexts.ts'
import { type ContentPulseControls, useContentPulse } from './useLinkedInRoutine.ts'

/**
 * Caps the chart and the table alike. The figures above them are read from the summary itself, so
 * with 14 summarized posts ten are drawn while the median and its sample size stay as they were
 * computed.
 */
const mostShown = 10

/** How the user's own posts on LinkedIn do. */
export function ContentPulsePanel() {
  const controls = useContentPulse()
  const { view, status, isActive, error, perform } = controls
  // Holds the id and not the post, so that an open dialog shows the newest record after the view
  // is reloaded, and disappears when the post is no longer there.
  const [postId, setPostId] = useState<string | null>(null)
  const [showsHistory, setShowsHistory] = useState(false)
  // Just the first account is shown. With an empty list this is undefined, and then the summary,
  // the results and both dialogs drop out.
  const account = view?.accounts[0]
  // Serves only as a dependency of the memo below: a new value makes the summary be computed again
  // with a fresh timestamp, even though neither the view nor the account has changed.
  const now = useSharedNow()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the followed days move on with the time.
  const summary = useMemo(
    () =>
      view &&
      account &&
      summarizeContentPulse(account, view.settings, new Date().toISOString(), view.timezone),
    [view, account, now],
  )
  // Empty is reported only when there is no summary and the wait is over, which means that a view
  // or an error has arrived. While both are still absent the panel is loading and does not count
  // as empty. The call has to stay above the early returns, because React needs its hooks in the
  // same order on each render.
  useReportPanelEmpty(!summary && (view !== undefined || error !== null))
  if (!view || !status) {
    // An error takes the whole panel only as long as there is nothing else to show. Once view and
    // status are loaded, it appears as a notice next to the results that are already there.
    return error ? (
      <Notice tone="danger">{error}</Notice>
    ) : (
      <LoadingPanel>Loading Diriruz Odero…</LoadingPanel>
    )
  }
  // Stored posts do not matter here: with the review switched off, the panel offers just the way
  // to the settings.
  if (!view.settings.enabled) {
    return (
      <div className={styles.empty}>
        <strong>See how your content is doing</strong>
        <PageLink to={postsSettingsPath}>Set up Diriruz Odero</PageLink>
      </div>
    )
  }
  // Undefined when nothing is selected and also when the id does not occur in the account. In both
  // cases the error belongs to the panel; with a post found, it is passed to the dialog instead,
  // so it is not shown twice.
  const post = account?.posts.find(({ id }) => id === postId)
  return (
    <div className={styles.panel}>
      <Actions controls={controls} account={account} onShowHistory={() => setShowsHistory(true)} />
      <State controls={controls} account={account} summary={summary} />
      {error && !post && <Notice tone="danger">{error}</Notice>}
      {account && summary ? (
        <Results
          view={view}
          account={account}
          summary={summary}
          isActive={isActive}
          onSelect={setPostId}
        />
      ) : (
        isActive && <p>Preparing your first content snapshot…</p>
      )}
      {account && post && (
        <PostHistoryDialog
          post={post}
          account={account}
          view={view}
          error={error}
          onOpen={() => perform(() => BridgeClient.openContentPulse(post.url))}
          onClose={() => setPostId(null)}
        />
      )}
      {account && showsHistory && (
        <ContentHistoryDialog
          account={account}
          timeZone={view.timezone}
          onSelectPost={(id) => {
            // React applies both updates in one render, so the history gives way to the post
            // without the two dialogs being stacked for a moment.
            setShowsHistory(false)
            setPostId(id)
          }}
          onClose={() => setShowsHistory(false)}
        />
      )}
    </div>
  )
}

/**
 * The account is handed over beside the controls, although it comes from their view, so that the
 * parts agree with the panel on which one is shown.
 */
interface PartProps {
  controls: ContentPulseControls
  account: ContentPulseAccount | undefined
}

/**
 * Refresh waits until nothing is running and the browser is ready. The history needs either an
 * observation or a follower record: with 0 observations and 3 follower records it can be opened.
 * Without an account both lengths are undefined, which disables the button too.
 */
function Actions({ controls, account, onShowHistory }: PartProps & { onShowHistory: () => void }) {
  const { status, isActive, isBusy, perform } = controls
  const navigate = useNavigate()
  return (
    <PanelHeaderActions>
      <IconButton
        small
        label="Refresh Diriruz Odero"
        icon={<RefreshCw size={16} aria-hidden />}
        disabled={isBusy || isActive || !status?.browserReady}
        onClick={() => perform(BridgeClient.refreshContentPulse)}
      />
      <IconButton
        small
        label="Diriruz Odero history"
        icon={<History size={16} aria-hidden />}
        disabled={!account?.observations.length && !account?.followers.length}
        onClick={onShowHistory}
      />
      <IconButton
        small
        role="link"
        label="Diriruz Odero settings"
        icon={<Settings size={16} aria-hidden />}
        onClick={() => navigate(postsSettingsPath)}
      />
    </PanelHeaderActions>
  )
}

/** When the posts were last looked at, and what keeps Tavrin from it. */
function State({
  controls: { view, status, isActive },
  account,
  summary,
}: PartProps & { summary: ContentPulseSummary | undefined }) {
  const format = useTimeFormat()
  // Either a missing account or an unready browser is enough. Setup outranks a problem of the last
  // review, which is looked at only when this is false. The constant also tells TypeScript that
  // the view exists in that branch, which is why view.problem is read there without a question
  // mark.
  const needsSetup = !view?.selectedAccount || !status?.browserReady
  return (
    <>
      <p className={styles.note}>
        {account?.lastCheckedAt
          ? `Last checked ${format(account.lastCheckedAt, 'dateTime')}`
          : 'First review'}
        {summary && !summary.complete && ' · Partial coverage'}
      </p>
      {isActive && status && (
        <p className={styles.activity} role="status">
          <LoaderCircle size={16} aria-hidden />
          {contentPulseActivityText(status)}
        </p>
      )}
      {needsSetup ? (
        <p>
          Diriruz Odero setup needs attention.{' '}
          <PageLink to={postsSettingsPath}>Open settings</PageLink>
        </p>
      ) : (
        view.problem &&
        !isActive && (
          <p>
            <ReviewInWorkLink
              label="Content review needs attention. Saved results are kept."
              target={historyPath('linkedin-content-pulse')}
            />
          </p>
        )
      )}
    </>
  )
}

/**
 * Account and summary are required here, since the panel renders the results only when it has
 * both.
 */
interface ResultProps {
  view: ContentPulseView
  account: ContentPulseAccount
  summary: ContentPulseSummary
  isActive: boolean
  onSelect: (postId: string) => void
}

/**
 * Posts without a verified date are merely counted in a note. Figures and insight are drawn even
 * when no post can be shown, so an empty window replaces only the chart, its legend and the table.
 */
function Results({ view, account, summary, isActive, onSelect }: ResultProps) {
  const { unplacedPosts, complete } = summary
  const { timezone } = view
  // Takes from the front of the list, so the summary must bring the newest posts first for the
  // latest ones to be kept.
  const shown = summary.posts.slice(0, mostShown)
  // The chart wants the oldest post on the left, the table the newest on top: posts C, B, A become
  // bars A, B, C. toReversed makes a copy; reverse would turn the shared array in place and flip
  // the table as well.
  const rows = shown.toReversed().map(({ post, observation, band, comparison }) => ({
    postId: post.id,
    label: post.topic,
    band,
    comparison,
    date: pulseDateText(post, timezone),
    shortDate: pulseDateText(post, timezone, 'day'),
    impressions: observation.impressions,
  }))
  return (
    <>
      <Figures summary={summary} timeZone={timezone} />
      {unplacedPosts > 0 && (
        <p className={styles.note}>
          {unplacedPosts} posts have unverified publication dates and are excluded from window
          comparisons. They remain in History.
        </p>
      )}
      {shown.length > 0 ? (
        <>
          <ImpressionsChart rows={rows} onSelect={onSelect} />
          <ul className={styles.legend} aria-label="Performance band legend">
            {[...ImpressionBands, 'Not yet rated'].map((band) => (
              <li key={band}>
                <BandSwatch band={band} />
                {band}
              </li>
            ))}
          </ul>
          <PostTable posts={shown} timeZone={timezone} onSelect={onSelect} />
        </>
      ) : (
        <NoPosts isActive={isActive} isComplete={complete} />
      )}
      <Insight account={account} isCurrent={view.insightCurrent} />
    </>
  )
}

function NoPosts({ isActive, isComplete }: { isActive: boolean; isComplete: boolean }) {
  // A complete summary without posts means that the window is really empty, whereas an incomplete
  // one says only that nothing could be verified so far. That is why the advice to refresh is kept
  // for the second case, and left out while a review is running.
  const reason = isComplete ? 'No published posts in this window' : 'No verified post metrics yet'
  return (
    <div className={styles.empty}>
      <strong>{isActive ? 'Building your first content snapshot…' : reason}</strong>
      {!isActive && !isComplete && <p>Refresh to continue checking your posts.</p>}
    </div>
  )
}

/**
 * As long as the coverage is partial, the best post is called the top one reviewed, because a post
 * that has not been read yet could still outrank it. A missing follower record is folded into
 * null, so that the formatter meets one kind of absence.
 */
function Figures({ summary, timeZone }: { summary: ContentPulseSummary; timeZone: string }) {
  const { followers, top, median, approximate, complete, sampleSize } = summary
  // Null means no figure and gives a dash, while a real 0 is printed as a number. The approximate
  // mark belongs to the summary as a whole, so it stands before top and median alike: 950 becomes
  // ≈ 950.
  const impressions = (value: number | null) =>
    value === null ? '—' : `${approximate ? '≈ ' : ''}${value.toLocaleString()}`
  return (
    <dl className={styles.figures} aria-label="LinkedIn performance summary">
      <Figure name="Followers" value={formatPulseMetric(followers?.followers ?? null)}>
        {followerChange(summary, timeZone)}
      </Figure>
      <Figure name={complete ? 'Top post' : 'Top post reviewed'} value={impressions(top)}>
        Impressions
      </Figure>
      <Figure name="Median post" value={impressions(median)}>
        {countLabel(sampleSize, 'post')} with impressions
      </Figure>
    </dl>
  )
}

/**
 * The div groups one term with its two descriptions, the value and the note, which HTML permits
 * directly inside a dl.
 */
function Figure({ name, value, children }: { name: string; value: string; children: ReactNode }) {
  return (
    <div>
      <dt>{name}</dt>
      <dd className={styles.figure}>{value}</dd>
      <dd className={styles.note}>{children}</dd>
    </div>
  )
}

/**
 * Tries three sources in order: the change between two observations, then the one LinkedIn
 * reports, which is marked as such, then a text saying that neither exists. The objects are tested
 * and not their numbers, so a change of 0 is still shown as a change.
 */
function followerChange({ delta, followers }: ContentPulseSummary, timeZone: string) {
  if (delta) {
    // Both ends are formatted in the time zone of the view, the same one that dates the posts, so
    // the days in the panel fit together.
    const [from, through] = [delta.from, delta.through].map((time) =>
      formatTime(time, 'day', timeZone),
    )
    return `${signedNumber(delta.value)} · ${from}–${through}`
  }
  const reported = followers?.reportedChange
  return reported
    ? `${signedNumber(reported.value)} · ${reported.period} (LinkedIn)`
    : 'Change available after comparable observations'
}

interface TableProps {
  posts: SummarizedPost[]
  timeZone: string
  onSelect: (postId: string) => void
}

/**
 * Rows keep the order in which they come. The button in the first cell opens the history of a post
 * without needing the chart. The sample size is compared with 0 explicitly, since React would
 * print a bare 0 if the number itself were the condition.
 */
function PostTable({ posts, timeZone, onSelect }: TableProps) {
  return (
    <table className={styles.table}>
      <caption className="visuallyHidden">Recent post performance</caption>
      <thead>
        <tr>
          <th scope="col">Post</th>
          <th scope="col">Impressions</th>
          <th scope="col">Comments</th>
          <th scope="col">Compared with usual</th>
        </tr>
      </thead>
      <tbody>
        {posts.map(({ post, observation, band, comparison }) => (
          <tr key={post.id}>
            <td>
              <button type="button" className={styles.post} onClick={() => onSelect(post.id)}>
                <small>{pulseDateText(post, timeZone)}</small>
                <span dir="auto">{post.topic}</span>
              </button>
            </td>
            <td>{formatPulseMetric(observation.impressions)}</td>
            <td>{formatPulseMetric(observation.comments)}</td>
            <td>
              <span className={styles.rating}>
                <BandSwatch band={band} />
                {band}
              </span>
              {comparison.basis && (
                <small className={styles.note}>
                  {comparisonBasisText(comparison)}
                  {comparison.sampleSize > 0 && ` · ${countLabel(comparison.sampleSize, 'post')}`}
                </small>
              )}
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}

function Insight({
  account: { insight },
  isCurrent,
}: {
  account: ContentPulseAccount
  isCurrent: boolean
}) {
  // Has to come before the test for currency; otherwise an account without any insight could be
  // told that its previous one is out of date.
  if (!insight) return null
  // An outdated insight is withheld and not shown with a warning, so its text cannot stand beside
  // figures that it was not based on.
  if (!isCurrent) {
    return (
      <p className={styles.note}>
        Previous insight is out of date. A completed review will update it.
      </p>
    )
  }
  return (
    <section className={styles.insight} aria-label="Insight">
      <p>{insight.observation}</p>
      {insight.nextStep && (
        <p>
          <strong>Worth trying</strong> {insight.nextStep}
        </p>
      )}
    </section>
  )
}
