/*
 * Picks the mail source that serves an account and passes the request on to it. The provider comes
 * from the run profile or, for a listing without one, from the current selection. Its sources are
 * asked for their accounts and merged into one route per mailbox; scans, reads and draft saves
 * look up their route there first. The account in the request serves just for that lookup, and the
 * source gets the freshly listed record instead.
 */
import { ProductError } from '../shared/errors/ProductError.ts'
import type { MailAccount, MailSourceState } from '../shared/records/emailTriage.ts'
import type { RunProfile } from '../shared/records/runProfiles.ts'
import type {
  MailDraftRequest,
  MailDraftSaveRequest,
  MailRequest,
  MailScanRequest,
  MailSource,
  MailSourceAccess,
  MailThreadReadRequest,
} from './MailSource.ts'

interface ProviderSource {
  /** Of the AI provider. */
  providerId: string
  source: MailSource
}

interface MailRoute {
  source: MailSource
  account: MailAccount
}

/**
 * The one way to the user's mail. Each call asks anew which accounts there are: one that the user
 * has just excluded is refused at once.
 */
export class MailSourceRouter {
  #sources: readonly ProviderSource[]
  /**
   * A function, so a change of selection counts from the next call on.
   */
  #selectedProviderId: () => string

  constructor(sources: readonly ProviderSource[], selectedProviderId: () => string) {
    this.#sources = sources
    this.#selectedProviderId = selectedProviderId
  }

  /** Without a profile, through the provider that is selected. */
  async access(runProfile?: RunProfile): Promise<MailSourceAccess> {
    const { routes, state } = await this.routes(runProfile)
    const accounts = [...routes.values()].map(({ account }) => account)
    return { accounts, state: accounts.length > 0 ? 'ready' : state }
  }

  /** By mailbox: the first source that lists one keeps it. */
  async routes(runProfile?: RunProfile) {
    const providerId = runProfile?.providerId ?? this.#selectedProviderId()
    const sources = this.#sources
      .filter((candidate) => candidate.providerId === providerId)
      .map(({ source }) => source)
    // `Promise.all` keeps the order of `sources`, which the index below relies on and which
    // decides who wins a mailbox. If one source rejects, the whole listing does.
    const listed = await Promise.all(sources.map((source) => source.access()))
    const routes = new Map<string, MailRoute>()
    for (const [index, { accounts }] of listed.entries()) {
      for (const account of accounts) {
        const key = mailRouteKey(account)
        if (!routes.has(key)) routes.set(key, { source: sources[index]!, account })
      }
    }
    // The first source speaks for the provider, and its state matters to `access` just when no
    // account is listed.
    const state: MailSourceState = listed[0]?.state ?? 'unavailable'
    return { routes, state }
  }

  async source(account: MailAccount, runProfile: RunProfile) {
    const { routes } = await this.routes(runProfile)
    const route = routes.get(mailRouteKey(account))
    // The key finds the mailbox, the ID makes sure it is still the same connection. With no route
    // the left side is undefined, which ends in the error too.
    if (route?.account.accountId === account.accountId) return route
    throw new ProductError(
      'runtime-unavailable',
      'The selected mail connection changed. Refresh email to continue.',
    )
  }

  async scan(request: MailScanRequest) {
    const { source, account } = await this.#routeOf(request)
    return source.scan({ ...request, account })
  }

  async readThread(request: MailThreadReadRequest) {
    const { source, account } = await this.#routeOf(request)
    return source.readThread({ ...request, account })
  }

  async checkDraftSave(request: MailDraftRequest) {
    const { source, account } = await this.#draftRouteOf(request)
    await source.checkDraftSave({ ...request, account })
  }

  async saveDraft(request: MailDraftSaveRequest) {
    const { source, account } = await this.#draftRouteOf(request)
    return source.saveDraft({ ...request, account })
  }

  #routeOf({ account, runProfile }: MailRequest) {
    return this.source(account, runProfile)
  }

  async #draftRouteOf(request: MailRequest) {
    const route = await this.#routeOf(request)
    // Reads the listed account, so a `canSaveDraft: true` set by the caller has no effect.
    if (route.account.canSaveDraft) return route
    const message = 'Draft saving is not enabled for this mail connection.'
    throw new ProductError('policy-blocked', message)
  }
}

/** The same for all ways to one mailbox. */
function mailRouteKey({ provider, address }: MailAccount) {
  return JSON.stringify([provider, address.trim().toLowerCase()])
}
