/*
 * Connects the window's announcement requests to the state that maker keeps. Reading and
 * acknowledging answer with the state they have and start a refresh without waiting for it, while
 * an explicit refresh hands back the promise of its own.
 */
import type { DesktopOpener } from '../../platform/Desktop.ts'
import { ServiceError } from '../../shared/errors/ServiceError.ts'
import type { MakerService } from '../maker/MakerService.ts'
import type { RegisterChannel } from './registerChannel.ts'

interface Needs {
  maker: MakerService
  opener: Pick<DesktopOpener, 'openLink'>
}

export function registerAnnouncementChannels(register: RegisterChannel, { maker, opener }: Needs) {
  const { announcements } = maker

  register('announcements.get', async () => {
    const state = await announcements.current()
    // The window hears of what this brings through `announcements.changed`.
    void maker.refreshAnnouncements()
    return state
  })
  register('announcements.refresh', () => maker.refreshAnnouncements(true))
  register('announcements.acknowledge', async ({ id, action }) => {
    const state = await announcements.acknowledge(id, action)
    maker.announceAnnouncementsChange(state)
    void maker.refreshAnnouncements()
    return state
  })
  register('announcements.action', async ({ id }) => {
    const { items } = await announcements.current()
    // The window sends only an id and the link is taken from the current announcements, so an item
    // that has gone or has no action ends as 'not-found'.
    const action = items.find((item) => item.id === id)?.action
    if (!action) throw new ServiceError('not-found')
    await opener.openLink(action.url)
    return { opened: true }
  })
}
