import { join } from 'node:path'
import type { DesktopApplication } from '../../platform/Desktop.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { AnnouncementFeedState } from '../../shared/records/announcements.ts'
import type { SendToWindow } from '../channels/registerChannel.ts'
import { AccountServiceClient } from './AccountServiceClient.ts'
import { AccountServiceController, type RecordedEvent } from './AccountServiceController.ts'
import { AnnouncementCacheStore } from './AnnouncementCacheStore.ts'
import { AnnouncementsClient } from './AnnouncementsClient.ts'
import type { MakerSettings } from './readMakerSettings.ts'
import { ServiceStateStore } from './ServiceStateStore.ts'

interface Needs {
  /** Holds everything that concerns the service. */
  folder: string
  settings: MakerSettings | null
  application: Pick<DesktopApplication, 'version' | 'isPackaged'>
  send: SendToWindow
}

/** All that the application has to do with its maker's online service. */
export class MakerService {
  readonly controller: AccountServiceController
  readonly announcements: AnnouncementsClient
  #send: SendToWindow
  #announced = ''

  constructor({ folder, settings, application, send }: Needs) {
    const client = new AccountServiceClient(settings?.address ?? null)
    this.controller = new AccountServiceController({
      client,
      store: new ServiceStateStore(join(folder, 'state.json')),
      credential: () => settings,
      installation: {
        appVersion: application.version,
        // The service knows these two only.
        platform: process.platform === 'win32' ? 'win32' : 'darwin',
        build: application.isPackaged ? 'alpha' : 'development',
      },
    })
    this.announcements = new AnnouncementsClient({
      client,
      store: new AnnouncementCacheStore(join(folder, 'announcements')),
      session: () => this.controller.announcementSession(),
    })
    this.#send = send
  }

  /** Never fails: a report must not disturb what it reports. */
  recordUsageEvent(event: RecordedEvent) {
    this.controller.record(event).catch(() => {})
  }

  /** Never fails: without an answer there are simply no announcements. */
  async refreshAnnouncements(force = false): Promise<AnnouncementFeedState> {
    try {
      const state = await this.announcements.refresh(force)
      this.announceAnnouncementsChange(state)
      return state
    } catch (error) {
      diagnostics.capture('announcements.failed', error, { stage: 'transport' })
      return { availability: 'unavailable', checkedAt: null, items: [], pendingCount: 0 }
    }
  }

  /** Tells the window, unless it was told the same before. */
  announceAnnouncementsChange(state: AnnouncementFeedState) {
    const text = JSON.stringify(state)
    if (text === this.#announced) return
    this.#announced = text
    this.#send('announcements.changed', {})
  }

  /** To be called every minute. */
  runServiceTick() {
    return this.#work(false)
  }

  /** To be called when the computer wakes up: much may have happened meanwhile. */
  resumeServiceWork() {
    return this.#work(true)
  }

  async #work(forced: boolean) {
    await this.refreshAnnouncements(forced)
    // What could not be delivered waits for the next time.
    await this.controller.flush().catch(() => {})
  }
}
