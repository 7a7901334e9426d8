/*
 * Draws the navigation button that opens the announcements, with a mark on its icon while some are
 * unread.
 */
import { Megaphone } from 'lucide-react'
import { useContext } from 'react'
import { AnnouncementsContext } from './AnnouncementsContext.ts'
import styles from './AnnouncementsNavButton.module.css'

interface Props {
  className?: string
  labelClassName?: string
}

export function AnnouncementsNavButton({ className, labelClassName }: Props) {
  const { inbox, show } = useContext(AnnouncementsContext)
  // Dismissed items do not count, even if they were never read. Before the first answer the count
  // is 0.
  const unread = inbox?.items.filter(({ read, dismissed }) => !read && !dismissed).length ?? 0
  // Replaces the visible text for screen readers, which cannot see the mark.
  const label = unread > 0 ? `Announcements, ${unread} unread` : 'Announcements'
  return (
    <button type="button" className={className} aria-label={label} title={label} onClick={show}>
      <span className={styles.icon} data-unread={unread > 0}>
        <Megaphone size={18} strokeWidth={1.75} aria-hidden />
      </span>
      <span className={labelClassName}>Announcements</span>
    </button>
  )
}
