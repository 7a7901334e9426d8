/*
 * Shows the announcements in a dialog, with a toolbar and any error above them. All data, state
 * and actions come in through the props, which the dialog passes on whole to the feed. The feed
 * hides dismissed items unless asked, and puts a line above the list when it is not known to be
 * current. When the feed is signed out, an explanation takes the place of both toolbar and list.
 */
import { Megaphone, RefreshCw } from 'lucide-react'
import type { AnnouncementFeedState } from '../../../../../shared/records/announcements.ts'
import { AppDialog, DialogBody, DialogHeader } from '../../elements/AppDialog.tsx'
import { Button } from '../../elements/Button.tsx'
import { Checkbox } from '../../elements/Checkbox.tsx'
import { EmptyState } from '../../elements/EmptyState.tsx'
import { Notice } from '../../elements/Notice.tsx'
import { type TimeFormat, useTimeFormat } from '../../state/useTimeFormat.ts'
import { type AnnouncementActions, AnnouncementCard } from './AnnouncementCard.tsx'
import styles from './AnnouncementsDialog.module.css'

interface Props extends AnnouncementActions {
  inbox: AnnouncementFeedState | null
  /**
   * Stands above the list and does not replace it, so saved announcements stay readable after a
   * failure.
   */
  error: string | null
  isRefreshing: boolean
  refresh: () => void
  close: () => void
  /**
   * Held by the host, because this dialog is unmounted when it closes.
   */
  showsDismissed: boolean
  onShowsDismissedChange: (shows: boolean) => void
}

export function AnnouncementsDialog(props: Props) {
  const { inbox, error, isRefreshing, refresh, close } = props
  // A null inbox counts as connected, so the first moments show "Checking announcements…" and not
  // the text for a copy without a connection.
  const isConnected = inbox?.availability !== 'signed-out'
  return (
    <AppDialog ariaLabel="Announcements" onRequestClose={close}>
      <DialogHeader
        eyebrow="FROM HALDRIN"
        title="Announcements"
        closeLabel="Close announcements"
        onClose={close}
      />
      <DialogBody>
        {isConnected && (
          <div className={styles.toolbar}>
            <Checkbox
              label="Show dismissed"
              role="switch"
              checked={props.showsDismissed}
              onChange={(event) => props.onShowsDismissedChange(event.target.checked)}
            />
            <Button
              small
              icon={<RefreshCw size={14} aria-hidden />}
              busy={isRefreshing}
              disabled={isRefreshing}
              onClick={refresh}
            >
              {isRefreshing ? 'Checking…' : 'Refresh'}
            </Button>
          </div>
        )}
        {error && <Notice tone="danger">{error}</Notice>}
        {isConnected ? <Feed {...props} /> : <NotConnected />}
      </DialogBody>
    </AppDialog>
  )
}

/**
 * The empty state needs the availability 'available' as well as an empty list; otherwise an outage
 * with nothing saved would read as "all caught up". It also appears when the items are all
 * dismissed and the switch is off.
 */
function Feed({ inbox, showsDismissed, acknowledge, openLink }: Props) {
  const items = inbox?.items.filter(({ dismissed }) => showsDismissed || !dismissed) ?? []
  const status = feedStatus(inbox, useTimeFormat())
  return (
    <>
      {status && (
        <p role="status" className={styles.status}>
          {status}
        </p>
      )}
      {inbox !== null && inbox.pendingCount > 0 && (
        <p role="status" className={styles.status}>
          Your changes are saved on this device and waiting to sync.
        </p>
      )}
      {items.map((item) => (
        <AnnouncementCard
          key={item.id}
          announcement={item}
          acknowledge={acknowledge}
          openLink={openLink}
        />
      ))}
      {inbox?.availability === 'available' && items.length === 0 && (
        <EmptyState icon={<Megaphone size={22} />} title="You’re all caught up." />
      )}
    </>
  )
}

function NotConnected() {
  return (
    <EmptyState
      icon={<Megaphone size={22} />}
      title="No announcements reach this copy"
      text="It is not connected to Haldrin’s service, so nothing is fetched or sent. Everything else works without it."
    />
  )
}

/** What the user must know to judge the list below it; nothing when the list is current. */
function feedStatus(
  inbox: Pick<AnnouncementFeedState, 'availability' | 'checkedAt'> | null,
  format: TimeFormat,
) {
  // No answer yet and a check under way look the same to the user.
  if (!inbox || inbox.availability === 'checking') return 'Checking announcements…'
  // Only the two kinds of outage need an explanation from here on.
  if (inbox.availability !== 'offline' && inbox.availability !== 'unavailable') return undefined
  // With a time of the last check, the line tells how old the list is. Without one, as in the
  // fallback that useAnnouncements supplies, there is no age to give.
  return inbox.checkedAt
    ? `Showing saved announcements. Last checked ${format(inbox.checkedAt, 'dateTime')}.`
    : 'Announcements are temporarily unavailable. Your other work can continue.'
}
