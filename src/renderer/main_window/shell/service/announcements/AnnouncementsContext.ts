import { createContext } from 'react'
import type { AnnouncementFeedState } from '../../../../../shared/records/announcements.ts'

interface Announcements {
  /** Null before the first answer. */
  inbox: AnnouncementFeedState | null
  /** Opens the list. */
  show: () => void
}

export const AnnouncementsContext = createContext<Announcements>({ inbox: null, show: () => {} })
