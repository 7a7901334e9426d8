/*
 * Keeps the feed, the open state of the dialog and the last failure together. Answers from the
 * bridge go straight into the feed through take, while change events and opening the list trigger
 * a new read.
 */
import { useCallback, useEffect, useState } from 'react'
import type { AnnouncementFeedState } from '../../../../../shared/records/announcements.ts'
import { BridgeClient } from '../../client/BridgeClient.ts'
import { useAction } from '../../state/useAction.ts'
import { useRefreshed } from '../../state/useRefreshed.ts'

/** The maker's announcements, kept current, and what the user does with them. */
export function useAnnouncements() {
  const feed = useRefreshed('announcements', readFeed, { stateIntervalMs: 60_000 })
  const { refresh: load, take } = feed
  const [isOpen, setIsOpen] = useState(false)
  // Of the actions here, refresh alone goes through run, so running tells whether a refresh is
  // under way.
  const { run, running, failure, setFailure } = useAction()

  // Needs a stable identity: the effect below and the host's memo both depend on it.
  const show = useCallback(() => {
    setIsOpen(true)
    setFailure(null)
    load()
  }, [load, setFailure])

  useEffect(() => {
    const stopListening = [
      BridgeClient.onAnnouncementsChanged(load),
      BridgeClient.onAnnouncementsOpen(show),
    ]
    return () => {
      for (const stop of stopListening) stop()
    }
  }, [load, show])

  const acknowledge = async (id: string, action: 'read' | 'dismiss') => {
    setFailure(null)
    try {
      take(await BridgeClient.acknowledgeAnnouncement(id, action))
    } catch {
      setFailure('That change could not be saved. Please try again.')
      // The failure is shown inside the dialog, which may have been closed meanwhile.
      setIsOpen(true)
    }
  }

  return {
    inbox: feed.value ?? null,
    isOpen,
    isRefreshing: running !== null,
    error: failure,
    show,
    close: () => setIsOpen(false),
    acknowledge,
    openLink: async (id: string) => {
      try {
        await BridgeClient.openAnnouncementLink(id)
      } catch {
        setFailure('That page could not be opened. Try again.')
        return
      }
      // Reached only after the page has opened, so a failed link stays unread.
      await acknowledge(id, 'read')
    },
    refresh: () =>
      run(
        'refresh',
        async () => take(await BridgeClient.refreshAnnouncements()),
        () => 'Announcements could not be refreshed. Try again.',
      ),
  }
}

/**
 * Does not reject: a failed read becomes an empty, unavailable feed, which the dialog knows how to
 * explain.
 */
const readFeed = () => BridgeClient.announcements().catch(() => nothingReadable)

const nothingReadable: AnnouncementFeedState = {
  availability: 'unavailable',
  checkedAt: null,
  items: [],
  pendingCount: 0,
}
