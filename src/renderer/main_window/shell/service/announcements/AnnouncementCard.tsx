/*
 * Renders one announcement with pills for its state and buttons to open its link, mark it as read
 * or dismiss it. Each button hands its request to the callbacks from the props, wrapped in one
 * useAction. The card keeps no copy of the read and dismissed flags, so it changes when the parent
 * passes in an updated announcement.
 */
import { ExternalLink } from 'lucide-react'
import type { Announcement } from '../../../../../shared/records/announcements.ts'
import { Button } from '../../elements/Button.tsx'
import { StatusPill } from '../../elements/StatusPill.tsx'
import { useAction } from '../../state/useAction.ts'
import { useTimeFormat } from '../../state/useTimeFormat.ts'
import styles from './AnnouncementCard.module.css'

export interface AnnouncementActions {
  /** These two never fail: what went wrong shows above the list. */
  acknowledge: (id: string, action: 'read' | 'dismiss') => Promise<void>
  /**
   * Also marks the announcement as read, once the page has opened.
   */
  openLink: (id: string) => Promise<void>
}

interface Props extends AnnouncementActions {
  announcement: Announcement
}

/**
 * Read and dismissed are independent. One that was dismissed unread shows both pills and still
 * offers "Mark as read".
 */
export function AnnouncementCard({ announcement, acknowledge, openLink }: Props) {
  const { id, title, body, importance, startsAt, action, read, dismissed } = announcement
  const format = useTimeFormat()
  const { run, running } = useAction()
  // One flag for all the buttons here, so a card cannot be dismissed while its link is still being
  // opened.
  const busy = running !== null
  return (
    <article className={styles.card} data-unread={!read}>
      <header>
        <time dateTime={startsAt}>{format(startsAt, 'date')}</time>
        {!read && <StatusPill tone="accent">Unread</StatusPill>}
        {dismissed && <StatusPill>Dismissed</StatusPill>}
        {importance === 'important' && <StatusPill tone="warning">Important</StatusPill>}
      </header>
      <h3>{title}</h3>
      <p>{body}</p>
      <footer>
        {action && (
          <Button
            small
            icon={<ExternalLink size={14} aria-hidden />}
            disabled={busy}
            onClick={() => run('open', () => openLink(id))}
          >
            {action.label}
          </Button>
        )}
        {!read && (
          <Button
            small
            kind="quiet"
            disabled={busy}
            onClick={() => run('read', () => acknowledge(id, 'read'))}
          >
            Mark as read
          </Button>
        )}
        {!dismissed && (
          <Button
            small
            kind="quiet"
            disabled={busy}
            onClick={() => run('dismiss', () => acknowledge(id, 'dismiss'))}
          >
            Dismiss
          </Button>
        )}
      </footer>
    </article>
  )
}
