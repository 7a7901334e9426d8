import { useCallback, useEffect, useRef, useState } from 'react'
import type { AnnouncementFeedState } from '../../../../../shared/records/announcements.ts'

const readingMilliseconds = 60_000

/** The maker's announcements, kept current, and what the user does with them. */
export function useAnnouncements() {
  const [inbox, setInbox] = useState<AnnouncementFeedState | null>(null)
  const [isOpen, setIsOpen] = useState(false)
  const [isRefreshing, setIsRefreshing] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const newestAnswer = useRef(0)

  const load = useCallback(async () => {
    newestAnswer.current += 1
    const ticket = newestAnswer.current
    const answer = await window.tav.invoke('announcements.get', {}).catch(() => nothingReadable)
    if (ticket === newestAnswer.current) setInbox(answer)
  }, [])

  /** Takes an answer that no read under way may replace with what it saw earlier. */
  const take = (answer: AnnouncementFeedState) => {
    newestAnswer.current += 1
    setInbox(answer)
  }

  const show = useCallback(() => {
    setIsOpen(true)
    setError(null)
    load()
  }, [load])

  useEffect(() => {
    load()
    const stopListening = [
      window.tav.onAnnouncementsChanged(load),
      window.tav.onAnnouncementsOpen(show),
    ]
    const timer = setInterval(load, readingMilliseconds)
    window.addEventListener('focus', load)
    return () => {
      for (const stop of stopListening) stop()
      clearInterval(timer)
      window.removeEventListener('focus', load)
    }
  }, [load, show])

  const acknowledge = async (id: string, action: 'read' | 'dismiss') => {
    setError(null)
    try {
      take(await window.tav.invoke('announcements.acknowledge', { id, action }))
    } catch {
      setError('That change could not be saved. Please try again.')
      setIsOpen(true)
    }
  }

  return {
    inbox,
    isOpen,
    isRefreshing,
    error,
    show,
    close: () => setIsOpen(false),
    acknowledge,
    openLink: async (id: string) => {
      try {
        await window.tav.invoke('announcements.action', { id })
      } catch {
        setError('That page could not be opened. Try again.')
        return
      }
      await acknowledge(id, 'read')
    },
    refresh: async () => {
      setIsRefreshing(true)
      setError(null)
      try {
        take(await window.tav.invoke('announcements.refresh', {}))
      } catch {
        setError('Announcements could not be refreshed. Try again.')
      }
      setIsRefreshing(false)
    },
  }
}

const nothingReadable: AnnouncementFeedState = {
  availability: 'unavailable',
  checkedAt: null,
  items: [],
  pendingCount: 0,
}
