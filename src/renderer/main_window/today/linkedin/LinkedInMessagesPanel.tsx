/*
 * Shows the LinkedIn conversations that a review has judged, with the state of that review above
 * them. The panel reads view and status from one hook and hands them down as props; the parts
 * below it change nothing themselves. A click on a conversation passes its URL up to the panel,
 * which looks the thread up in the current view and opens the reader on it. State boxes and lists
 * both read the first entry of the accounts, so they speak of the same review.
 */
import { RefreshCw } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { providerDisplayName } from '../../../../shared/records/aiProviders.ts'
import type {
  LinkedInMessagesState,
  LinkedInReadiness,
  LinkedInThreadReview,
} from '../../../../shared/records/linkedIn.ts'
import { BridgeClient } from '../../shell/client/BridgeClient.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { PageLink } from '../../shell/elements/PageLink.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { useSharedNow } from '../../shell/helpers/useSharedNow.ts'
import { ReviewInWorkLink } from '../../shell/routines/ReviewInWorkLink.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { useWorkspaceTimezone } from '../../shell/state/workspaceTimezone.ts'
import { useReportPanelEmpty } from '../panel/PanelFrameContext.ts'
import { PanelHeaderActions } from '../panel/PanelHeaderActions.tsx'
import {
  type ConversationCategory,
  isHandled,
  isJudged,
  LinkedInCategoryLabels,
  linkedInConversationCategory,
} from './conversationCategory.ts'
import { LinkedInConversationReader } from './LinkedInConversationReader.tsx'
import styles from './LinkedInMessagesPanel.module.css'
import { historyPath, messagesSettingsPath } from './linkedInPaths.ts'
import { useLinkedInMessages } from './useLinkedInRoutine.ts'

/** The conversations on LinkedIn that wait for the user. */
export function LinkedInMessagesPanel() {
  // The reader gets this whole object too, so panel and reader share one busy flag and one error
  // instead of each calling the hook.
  const controls = useLinkedInMessages()
  const { view, status, isActive, isBusy, error, perform } = controls
  // The URL is kept rather than the thread, so the reader gets the thread as it stands in the
  // latest view. When the thread is no longer in the view, nothing is found and the reader goes
  // away.
  const [openUrl, setOpenUrl] = useState<string | null>(null)
  const [showsAll, setShowsAll] = useState(false)
  const format = useTimeFormat()

  // Stands above the early returns because hooks must run in the same order on every render.
  // Loading does not count as empty; only a failure without a view does.
  useReportPanelEmpty(!view && error !== null)
  // An error takes the panel's place only while view or status is missing. Once both are there, it
  // is shown above the results, which stay readable.
  if (!view || !status) {
    return error ? (
      <Notice tone="danger">{error}</Notice>
    ) : (
      <LoadingPanel>Loading LinkedIn messages…</LoadingPanel>
    )
  }
  if (!view.settings.enabled) return <Invitation />
  const { selectedAccount, accounts } = view
  // The list may be empty before a first review, so review can be undefined, and what is read from
  // it below needs a fallback.
  const [review] = accounts
  const threads = review?.threads ?? []
  const opened = threads.find(({ evidence }) => evidence.url === openUrl)
  // Decides only whether the toggle below is offered. Which threads are listed is settled in
  // Conversations.
  const isHidden = (thread: LinkedInThreadReview) => thread.muted || isHandled(thread)
  return (
    <div className={styles.panel}>
      <PanelHeaderActions>
        <IconButton
          small
          label="Refresh LinkedIn messages"
          title={
            isActive
              ? 'A LinkedIn review is already queued or running'
              : 'Refresh LinkedIn messages'
          }
          icon={<RefreshCw size={16} aria-hidden />}
          disabled={isBusy || isActive || !status.browserReady || !selectedAccount}
          onClick={() => perform(BridgeClient.refreshLinkedIn)}
        />
      </PanelHeaderActions>
      <p className={styles.checked}>
        {review?.lastCheckedAt
          ? `Last checked ${format(review.lastCheckedAt, 'dateTime')}`
          : 'First review'}
      </p>
      <ScrollArea className={styles.results} role="region" aria-label="LinkedIn review results">
        {error && !opened && <Notice tone="danger">{error}</Notice>}
        <ReviewState view={view} status={status} />
        <Conversations view={view} isQuiet={!isActive} showsAll={showsAll} onOpen={setOpenUrl} />
      </ScrollArea>
      <div className={styles.actions}>
        {threads.some(isHidden) && (
          <Button kind="quiet" small onClick={() => setShowsAll(!showsAll)}>
            {showsAll ? 'Hide handled & muted' : 'Show handled & muted'}
          </Button>
        )}
        <PageLink to={messagesSettingsPath}>Settings</PageLink>
        <PageLink to={historyPath('linkedin-messages')}>History</PageLink>
      </div>
      {opened && selectedAccount && (
        <LinkedInConversationReader
          key={`${selectedAccount} ${openUrl}`}
          thread={opened}
          account={selectedAccount}
          controls={controls}
          onClose={() => setOpenUrl(null)}
        />
      )}
    </div>
  )
}

function Invitation() {
  return (
    <StateBox title="Keep up with your conversations">
      Review LinkedIn messages and prepare replies on your schedule.{' '}
      <PageLink to={messagesSettingsPath}>Set up LinkedIn Messages</PageLink>
    </StateBox>
  )
}

/**
 * Both are required here because the panel returns early until they are loaded.
 */
interface ReviewProps {
  view: LinkedInMessagesState
  status: LinkedInReadiness
}

/** What the review is doing, or what it lacks. */
function ReviewState({ view, status }: ReviewProps) {
  const { problem, selectedAccount, candidate, accounts } = view
  const [review] = accounts
  const { activity, browserReady, providerId, message } = status
  // Judged threads are set against all that were found, those still pending included. With 10
  // threads, 8 of them judged, and 5 pending, the text reads "8 of 15 discovered conversations
  // reviewed."
  const reviewed = review?.threads.filter(isJudged).length ?? 0
  const discovered = (review?.threads.length ?? 0) + (review?.pending.length ?? 0)
  const progress = `${reviewed} of ${discovered} discovered conversations reviewed.`
  // The boxes that ask for a refresh or a browser connection hang on this, so they never stand
  // beside a running review, a problem or the request to choose an account.
  const isIdle = !activity && !problem && selectedAccount !== null
  return (
    <>
      {activity && (
        <StateBox title={activityText(activity, selectedAccount !== null)}>
          {discovered > 0 ? progress : (message ?? 'Preparing your review…')}
          {discovered > 0 &&
            !review?.discoveryComplete &&
            ' More conversations may be found. Saved results appear below.'}
        </StateBox>
      )}
      {isIdle && review?.scanThrough && (
        <StateBox title="Review incomplete">
          {progress} Refresh to continue; saved results are kept.
        </StateBox>
      )}
      {isIdle && !browserReady && (
        <StateBox title="Browser connection needs attention">
          Open Settings to connect and enable Browser research for {providerDisplayName(providerId)}
          .
        </StateBox>
      )}
      {problem && !activity && (
        <p className={styles.problem}>
          <ReviewInWorkLink
            label="LinkedIn review incomplete"
            target={historyPath('linkedin-messages')}
          />
        </p>
      )}
      {selectedAccount === null && (
        <StateBox title={candidate ? 'Choose your LinkedIn account' : 'Finish LinkedIn setup'}>
          Select your signed-in account before reviewing messages.{' '}
          <PageLink to={messagesSettingsPath}>
            {candidate ? 'Choose LinkedIn account' : 'Open setup'}
          </PageLink>
        </StateBox>
      )}
      {isIdle && browserReady && !review?.scanThrough && !review?.lastCheckedAt && (
        <StateBox title="Ready for your first review">
          Refresh to check your recent LinkedIn conversations.
        </StateBox>
      )}
    </>
  )
}

/**
 * Only a running review depends on the account: without one it is still finding out who is signed
 * in, so no messages are spoken of.
 */
function activityText(
  activity: NonNullable<LinkedInReadiness['activity']>,
  hasAccount: boolean,
): string {
  switch (activity) {
    case 'running':
      return hasAccount ? 'Reviewing your LinkedIn messages…' : 'Checking your LinkedIn account…'
    case 'network':
      return 'Waiting for Internet connection'
    case 'paused':
      return 'Review queued · scheduling paused'
    case 'capacity':
      return 'Review queued · waiting for AI capacity'
    case 'idle':
      return 'Review queued · waiting for idle time'
    // Catches each activity without a text of its own, so the box is never left without a title.
    default:
      return 'LinkedIn review queued'
  }
}

/**
 * The status role makes this a polite live region, so screen readers can announce a changed text
 * without moving the focus. The children land inside a paragraph, so pass text and inline
 * elements, not blocks.
 */
function StateBox({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className={styles.state} role="status">
      <strong>{title}</strong>
      <p>{children}</p>
    </div>
  )
}

interface ListProps {
  view: LinkedInMessagesState
  /** No review runs or waits. */
  isQuiet: boolean
  /** Also what was handled, put off or muted. */
  showsAll: boolean
  /**
   * Takes the evidence URL, by which the panel finds the thread again.
   */
  onOpen: (url: string) => void
}

/**
 * Filters the threads first and sorts the rest into categories afterwards, so the counts and the
 * caught-up message speak of what is visible. Replies and follow-ups stand open under headings;
 * low priority is folded away.
 */
function Conversations({ view, isQuiet, showsAll, onOpen }: ListProps) {
  const { settings, accounts, problem } = view
  const [review] = accounts
  // An ISO string in UTC, as isOpen compares it with the snooze time as text. Filter and
  // categories use the same value, so a thread is judged by one moment in both.
  const now = new Date(useSharedNow()).toISOString()
  // UTC stands in as long as no workspace timezone is known.
  const timeZone = useWorkspaceTimezone()?.effectiveTimezone ?? 'UTC'
  // A thread without a judgment stays out even when all are shown; it counts only in the progress
  // text.
  const visible = (review?.threads ?? []).filter(
    (thread) => isJudged(thread) && (showsAll || isOpen(thread, now)),
  )
  const bucket = (category: ConversationCategory) =>
    visible.filter(
      (thread) => linkedInConversationCategory(thread, settings, now, timeZone) === category,
    )
  // The order here is the order of the sections on screen.
  const urgent = (['needs-reply', 'follow-up'] as const).map((category) => ({
    category,
    threads: bucket(category),
  }))
  // Low priority is left out on purpose of the check: such threads may be listed while the user is
  // told that nothing needs attention.
  const isCaughtUp = urgent.every(({ threads }) => threads.length === 0)
  // An empty list proves nothing while a review runs, has failed, stopped partway or never took
  // place. Only a finished one allows the caught-up message.
  const isDone = isQuiet && !problem && review?.lastCheckedAt && !review.scanThrough
  const others = bucket('low-priority')
  return (
    <>
      {urgent.map(
        ({ category, threads }) =>
          threads.length > 0 && (
            <section key={category} className={styles.bucket}>
              <h3>{LinkedInCategoryLabels[category]}</h3>
              <ConversationList threads={threads} onOpen={onOpen} />
            </section>
          ),
      )}
      {others.length > 0 && (
        <Disclosure
          className={styles.others}
          title={`${LinkedInCategoryLabels['low-priority']} (${others.length})`}
        >
          <ConversationList threads={others} onOpen={onOpen} />
        </Disclosure>
      )}
      {isCaughtUp && isDone && (
        <StateBox title="You’re caught up">No conversations need your attention.</StateBox>
      )}
    </>
  )
}

/**
 * The URL serves as key and as the argument of onOpen, so it has to be unique among the threads.
 */
function ConversationList({
  threads,
  onOpen,
}: {
  threads: LinkedInThreadReview[]
  onOpen: (url: string) => void
}) {
  const format = useTimeFormat()
  return (
    <ul>
      {threads.map((thread) => {
        // Names and texts may be in any script, hence the automatic direction on each of them
        // below. Judgment can be absent by its type, although Conversations passes judged threads
        // only.
        const { evidence, judgment, muted } = thread
        const { url, sender, activityAt } = evidence
        return (
          <li key={url}>
            <button type="button" className={styles.conversation} onClick={() => onOpen(url)}>
              <strong dir="auto">{sender}</strong>
              <small>
                {muted && <span>Muted</span>}
                {isHandled(thread) && <span>Handled</span>}
                {format(activityAt, 'day')}
              </small>
              <span dir="auto">{judgment?.summary}</span>
              <span className={styles.reason} dir="auto">
                {judgment?.reason}
              </span>
            </button>
          </li>
        )
      })}
    </ul>
  )
}

function isOpen(thread: LinkedInThreadReview, now: string) {
  // Text comparison gives the order in time only while both are UTC strings of the same ISO form.
  // The end itself is no longer snoozed: a snooze until 09:00 hides the thread at 08:59 and shows
  // it at 09:00 sharp.
  const isSnoozed = thread.snoozedUntil !== null && thread.snoozedUntil > now
  return !thread.muted && !isHandled(thread) && !isSnoozed
}
