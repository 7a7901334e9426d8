import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ServiceError } from '../../shared/errors/ServiceError.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import type {
  AnnouncementCache,
  AnnouncementFeedState,
} from '../../shared/records/announcements.ts'
import type { AccountServiceClient } from './AccountServiceClient.ts'
import type { AnnouncementCacheStore } from './AnnouncementCacheStore.ts'

export interface AnnouncementSession {
  accountId: string
  token: string
  installationId: string
  appVersion: string
}

interface Needs {
  client: AccountServiceClient
  store: AnnouncementCacheStore
  /** Null while the service is not set up. */
  session: () => Promise<AnnouncementSession | null>
}

type Acknowledgement = AnnouncementCache['pending'][number]

const refreshMilliseconds = 900_000
const retryMilliseconds = 60_000

/** Shows the maker's announcements from a cache, and tells the service what the user has read. */
export class AnnouncementsClient {
  #needs: Needs
  #steps = new KeyedSerialQueue()
  #accountId: string | null = null
  #cache: AnnouncementCache = { version: '', feed: null, pending: [] }
  /** Neither the service nor the file has given a feed since the last failure. */
  #unavailable = false
  #refreshDue = 0

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** What is known, without asking the service. */
  current() {
    return this.#serialize(async () => {
      await this.#prepare()
      return this.#snapshot()
    })
  }

  /** Asks the service when it is time to, or at once when forced. Its failures are no failure here. */
  refresh(force = false) {
    return this.#serialize(async () => {
      const session = await this.#prepare()
      if (session && (force || Date.now() >= this.#refreshDue)) {
        await this.#exchange(session)
        await this.#prepare()
      }
      return this.#snapshot()
    })
  }

  /** Notes what the user has read or dismissed; the next refresh tells the service. */
  acknowledge(id: string, action: Acknowledgement['action']) {
    return this.#serialize(async () => {
      const session = await this.#prepare()
      const { feed, pending } = this.#cache
      const announcement = feed?.items.find((item) => item.id === id)
      if (!session || !feed || !announcement) throw new ServiceError('not-found')

      const dismissed = announcement.dismissed || action === 'dismiss'
      const read = { ...announcement, read: true, dismissed }
      const cache: AnnouncementCache = {
        ...this.#cache,
        feed: { ...feed, items: feed.items.map((item) => (item === announcement ? read : item)) },
        pending: [
          ...pending.filter((other) => other.id !== id),
          { id, action: dismissed ? 'dismiss' : 'read' },
        ],
      }
      try {
        await this.#needs.store.save(session.accountId, cache)
      } catch (error) {
        diagnostics.capture('announcements.failed', error, { stage: 'storage' })
        throw new ServiceError('service-unavailable', undefined, { cause: error })
      }
      this.#cache = cache
      this.#refreshDue = 0
      return this.#snapshot()
    })
  }

  /** One operation at a time, so that no feed lands in the cache of another account. */
  #serialize<T>(work: () => Promise<T>) {
    return this.#steps.run('announcements', work)
  }

  /** Follows a change of the account or of the application's version. */
  async #prepare() {
    const session = await this.#needs.session()
    const accountId = session?.accountId ?? null
    if (accountId !== this.#accountId) {
      this.#accountId = accountId
      this.#cache = { version: session?.appVersion ?? '', feed: null, pending: [] }
      this.#unavailable = false
      this.#refreshDue = 0
      if (accountId !== null) await this.#loadCache(accountId)
    }
    if (session && session.appVersion !== this.#cache.version) {
      this.#cache = { ...this.#cache, version: session.appVersion, feed: null }
      this.#refreshDue = 0
    }
    return session
  }

  async #loadCache(accountId: string) {
    try {
      this.#cache = (await this.#needs.store.load(accountId)) ?? this.#cache
      // What an earlier run received counts as old until the service has answered again.
      this.#unavailable = this.#cache.feed !== null
    } catch (error) {
      this.#unavailable = true
      diagnostics.capture('announcements.failed', error, { stage: 'storage' })
    }
  }

  async #exchange(session: AnnouncementSession) {
    const { client, store } = this.#needs
    this.#refreshDue = Date.now() + refreshMilliseconds
    try {
      for (const acknowledgement of this.#cache.pending) {
        await deliver(client, session, acknowledgement)
        const pending = this.#cache.pending.filter((other) => other !== acknowledgement)
        this.#cache = { ...this.#cache, pending }
      }
      const feed = await client.announcements(session.token, session)
      this.#cache = { ...this.#cache, feed }
      await store.save(session.accountId, this.#cache)
      this.#unavailable = false
      diagnostics.emit('announcements.refreshed', { count: feed.items.length })
    } catch (error) {
      this.#unavailable = true
      this.#refreshDue = Date.now() + retryMilliseconds
      diagnostics.capture('announcements.failed', error, { stage: 'transport' })
    }
  }

  #snapshot(): AnnouncementFeedState {
    const { feed, pending } = this.#cache
    const now = Date.now()
    const isLive = ({ startsAt, expiresAt }: { startsAt: string; expiresAt: string }) =>
      Date.parse(startsAt) <= now && now < Date.parse(expiresAt)
    return {
      availability: this.#availability(),
      checkedAt: feed?.checkedAt ?? null,
      items: feed?.items.filter(isLive) ?? [],
      pendingCount: pending.length,
    }
  }

  #availability() {
    if (this.#accountId === null) return 'signed-out'
    if (this.#unavailable) return this.#cache.feed ? 'offline' : 'unavailable'
    return this.#cache.feed ? 'available' : 'checking'
  }
}

async function deliver(
  client: AccountServiceClient,
  session: AnnouncementSession,
  acknowledgement: Acknowledgement,
) {
  try {
    await client.acknowledgeAnnouncement(session.token, session, acknowledgement)
  } catch (error) {
    // The service no longer lists the announcement, so it has no use for the acknowledgement.
    if (!(error instanceof ServiceError && error.code === 'not-found')) throw error
  }
}
