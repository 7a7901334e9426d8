/*
 * Shows the current mail items with a status line, a refresh button and a choice of order, and
 * opens the review sheet on demand. The view and its state come from useEmailTriage, whose result
 * useDismissal works with too. Order and selection live here and are handed to the sheet, so both
 * lists are sorted alike and a click on a row opens the sheet at that mail. If the view has no
 * accounts, a hint about the mail source replaces the whole panel.
 */
import { Mail, RefreshCw } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import {
  sortEmailTriageItems,
  type TriageOrder,
} from '../../../../shared/mail/sortEmailTriageItems.ts'
import type { EmailTriageView } from '../../../../shared/records/emailTriage.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { loadLate } from '../../shell/elements/loadLate.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { PageLink } from '../../shell/elements/PageLink.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { AppRoutes } from '../../shell/state/AppRoutes.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { EmptyPanel } from '../panel/EmptyPanel.tsx'
import { useReportPanelEmpty } from '../panel/PanelFrameContext.ts'
import { PanelHeaderActions } from '../panel/PanelHeaderActions.tsx'
import { useDashboardDate } from '../session/DashboardDate.tsx'
import { EmailSortControl } from './EmailSortControl.tsx'
import { EmailThreadGroups } from './EmailThreadGroups.tsx'
import styles from './EmailTriagePanel.module.css'
import {
  emptyTriageText,
  isMailExpected,
  isReviewUnderway,
  MailSourceStateMessages,
  triageStatusText,
} from './emailTexts.ts'
import { useDismissal } from './useDismissal.ts'
import { useEmailTriage } from './useEmailTriage.ts'

/**
 * The import runs when loadLate asks for it, so the sheet and the reply editor it brings along
 * aren't among the panel's static imports.
 */
const EmailReviewSheet = loadLate(
  async () => (await import('./EmailReviewSheet.tsx')).EmailReviewSheet,
)

/** The mail that needs the user, and whether the list is up to date. */
export function EmailTriagePanel() {
  const { selectedDate, context } = useDashboardDate()
  const format = useTimeFormat()
  const triage = useEmailTriage()
  const { view, occurrence, refresh } = triage
  const dismissal = useDismissal(triage)
  const [order, setOrder] = useState<TriageOrder>('priority')
  // Closing the sheet doesn't reset this, so "View all" comes back to the mail that was last open,
  // if the view still has it.
  const [selectedId, setSelectedId] = useState<string | null>(null)
  const [isReviewing, setReviewing] = useState(false)

  // A failed dismissal takes precedence over a failure of the triage itself; only one message is
  // shown.
  const failure = dismissal.failure ?? triage.failure
  // A failure is something to show, so a panel that has one isn't reported as empty.
  const hasNothing = triage.isLoaded && view?.items.length === 0 && !failure
  // Has to stay above the early return below, because hooks must run in the same order on each
  // render. A panel that still expects mail isn't reported as empty.
  useReportPanelEmpty(hasNothing && !isMailExpected(triage))

  // Before the first view has arrived this comparison is false, and the panel goes on to show the
  // loading text or the failure.
  if (view?.accounts.length === 0) return <MissingAccounts view={view} failure={failure} />
  // Left empty when there is a failure and no view, as the notice in the list area already tells
  // of it.
  const status = !view && failure ? '' : triageStatusText(triage, format)
  // The panel always shows the present, also beside another day's tasks.
  const isOtherDay = selectedDate !== null && context !== null && selectedDate !== context.localDate
  // A failure has two places. Without a view it fills the list area and offers a retry; with one,
  // the list stays usable and the message stands below it. Rows are never marked as chosen here,
  // since the selection belongs to the sheet.
  return (
    <div className={styles.panel}>
      <PanelHeaderActions className={styles.actions}>
        <IconButton
          label={triage.isBlocked ? 'Email triage in progress' : 'Refresh email triage'}
          title={status}
          icon={
            <RefreshCw
              size={16}
              className={isReviewUnderway(occurrence) ? styles.turning : undefined}
            />
          }
          small
          disabled={triage.isBlocked}
          onClick={triage.review}
        />
        <Button kind="quiet" small disabled={!view} onClick={() => setReviewing(true)}>
          View all
        </Button>
      </PanelHeaderActions>
      <div className={styles.toolbar}>
        <p role="status">{isOtherDay && status ? `Current · ${status}` : status}</p>
        <EmailSortControl order={order} onChange={setOrder} className={styles.sort} />
      </div>
      <ScrollArea role="region" aria-label="Email items" className={styles.items}>
        {view ? (
          <>
            <EmailThreadGroups
              view={view}
              records={sortEmailTriageItems(view.items, order)}
              subject={order}
              selectedId={null}
              dismissal={dismissal}
              onOpen={(threadId) => {
                // React applies both updates in one render, so the sheet appears with this mail
                // already selected.
                setSelectedId(threadId)
                setReviewing(true)
              }}
            />
            {view.items.length === 0 && (
              <EmptyPanel icon={Mail}>{emptyTriageText({ ...triage, view })}</EmptyPanel>
            )}
          </>
        ) : failure ? (
          <Notice tone="danger" onRetry={refresh}>
            {failure}
          </Notice>
        ) : (
          <EmptyPanel icon={Mail}>Loading email…</EmptyPanel>
        )}
      </ScrollArea>
      {/* Below the list, where they move no row. */}
      {view && failure && (
        <p role="alert" className={styles.failure}>
          {failure}
        </p>
      )}
      {view?.sourceState === 'unavailable' && (
        <p role="status" className={styles.notice}>
          Email is temporarily unavailable. Showing saved results.
        </p>
      )}
      {isReviewing && view && (
        <EmailReviewSheet
          view={view}
          selectedId={selectedId}
          onSelect={setSelectedId}
          order={order}
          onOrder={setOrder}
          onChanged={refresh}
          onClose={() => setReviewing(false)}
        />
      )}
    </div>
  )
}

interface MissingProps {
  view: EmailTriageView
  failure: string | null
}

/** Without a mailbox there is only one thing to do. */
function MissingAccounts({ view: { sourceState }, failure }: MissingProps) {
  // Cuts the message at the word "Settings" to put a link in its place: "Open Settings to connect"
  // gives "Open " and " to connect". Only the first two parts are used, so a message must not
  // contain the word twice, or the text after the second one is lost.
  const [text, rest] = MailSourceStateMessages[sourceState].split('Settings')
  // Tests for undefined and not for an empty text: a message that ends with the word leaves an
  // empty rest and still needs its link.
  const line: ReactNode =
    rest === undefined ? (
      text
    ) : (
      <>
        {text}
        <PageLink to={`${AppRoutes.settings}?section=connectors`} className={styles.link}>
          Settings
        </PageLink>
        {rest}
      </>
    )
  return (
    <EmptyPanel icon={Mail} note={failure && <span role="alert">{failure}</span>}>
      <span role="status">{line}</span>
    </EmptyPanel>
  )
}
