import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import * as z from 'zod'
import { assertProviderAccess } from '../../shared/node/runProviderFree.ts'
import { RecordFile } from '../../shared/node/storage/RecordFile.ts'
import { providerDisplayName } from '../../shared/records/aiProviders.ts'
import {
  type ConnectorCatalogRoute,
  connectorCatalogRouteSchema,
} from '../../shared/records/connectors.ts'
import { classifyTool } from './classifyTool.ts'
import { connectorDisplayName, hashAccountAddress, isToolConnector } from './connectorIds.ts'

/** A connector as its provider lists it. */
export interface FoundConnector
  extends Pick<
    ConnectorCatalogRoute,
    'connectorId' | 'displayName' | 'sourceDisplayName' | 'connectionState' | 'detail'
  > {
  /** The tools that the provider names; nothing where it names them only in a run. */
  toolNames?: string[]
  toolPattern?: string
  /** Whose account it is. Undefined when that could not be found out: it is then as it was. */
  accountAddress?: string | null
}

/** What a provider tells of the user's connectors. */
export interface ConnectorListing {
  connectors: FoundConnector[]
  /** False when it gave no answer: what is known without it is there all the same. */
  isWhole: boolean
}

/** Null when the provider can't be asked. */
type ListConnectors = () => Promise<ConnectorListing | null>

interface Needs {
  /** Of this computer alone: others may be signed in to other accounts. */
  folder: string
  /** By AI provider. */
  providers: Record<string, ListConnectors>
  /** Something is known now that wasn't before. */
  changed(): void
}

interface CatalogQuery {
  providerId?: string
  refresh?: boolean
  localOnly?: boolean
}

const catalogSchema = z.object({
  schemaVersion: z.literal(1),
  /** The providers that have told what is connected. Of the others only single tools may be known. */
  listedProviderIds: z.array(z.string()),
  routes: z.array(connectorCatalogRouteSchema),
})
type Catalog = z.infer<typeof catalogSchema>

const emptyCatalog: Catalog = { schemaVersion: 1, listedProviderIds: [], routes: [] }

const mostToolNames = 200
/** Asking starts the provider's program, which takes seconds. */
const answerHoldsMs = 30_000
/** How long a conversation waits for a provider that gave no answer before. */
const patienceMs = 3000

/** The ways to the user's accounts: each connector as one AI provider reaches it. */
export class ConnectorCatalog {
  #needs: Needs
  #file: RecordFile<typeof catalogSchema>
  #held: Catalog | null = null
  /** By provider. */
  #refreshes = new Map<string, { ended: Promise<void>; until: number }>()
  /** The providers that gave no answer once, as long as their account stays the same. */
  #silent = new Set<string>()

  constructor(needs: Needs) {
    this.#needs = needs
    // Another look at the providers makes a new one of a damaged file.
    this.#file = new RecordFile(join(needs.folder, 'catalog.json'), catalogSchema, {
      async setAside() {},
    })
  }

  /** Asks a provider only when that is wanted, or when nothing is known of it. */
  async read({ providerId, refresh = false, localOnly = false }: CatalogQuery = {}) {
    if (!localOnly) {
      const { listedProviderIds } = await this.#load()
      const providers = providerId ? [providerId] : Object.keys(this.#needs.providers)
      const asked = providers.filter((id) => refresh || !listedProviderIds.includes(id))
      await Promise.all(asked.map((id) => (refresh ? this.refresh(id) : this.#findOut(id))))
    }
    return (await this.#load()).routes
  }

  /** Whether its answer is on the way. */
  isAsking(providerId: string) {
    return this.#refreshes.get(providerId)?.until === Number.POSITIVE_INFINITY
  }

  /** Whoever asks during a refresh gets its outcome; without force, so does who asks soon after. */
  async refresh(providerId: string, force = true) {
    const last = this.#refreshes.get(providerId)
    const isRecent = !force && performance.now() < (last?.until ?? 0)
    if (last && (this.isAsking(providerId) || isRecent)) return last.ended
    assertProviderAccess()
    const refresh = { ended: Promise.resolve(), until: Number.POSITIVE_INFINITY }
    this.#refreshes.set(providerId, refresh)
    refresh.ended = this.#ask(providerId, () => this.#refreshes.get(providerId) === refresh)
    const end = () => {
      refresh.until = performance.now() + answerHoldsMs
    }
    refresh.ended.then(end, () => {
      // The next to ask tries again.
      if (this.#refreshes.get(providerId) === refresh) this.#refreshes.delete(providerId)
    })
    return refresh.ended
  }

  /** Another account may have other connectors, to other mailboxes. */
  async forget(providerId: string) {
    this.#refreshes.delete(providerId)
    this.#silent.delete(providerId)
    await this.#change(({ listedProviderIds, routes }) => ({
      listedProviderIds: listedProviderIds.filter((id) => id !== providerId),
      routes: routes.filter(({ runtimeProviderId }) => runtimeProviderId !== providerId),
    }))
  }

  /** Tools that a run was shown, or has called. */
  async observeTools(providerId: string, toolNames: readonly string[], occurredAt: string) {
    const connectorOf = (name: string) => classifyTool(providerId, name)?.connectorId
    const { routes: held } = await this.#load()
    for (const connectorId of new Set(toolNames.map(connectorOf))) {
      // Its files have no switches of their own: those of mail and calendar stand for them.
      if (!connectorId || connectorId === 'microsoft-365') continue
      const names = toolNames.filter((name) => connectorOf(name) === connectorId)
      const known = held.find(isRoute(providerId, connectorId))?.observedToolNames
      if (known && names.every((name) => known.includes(name))) continue
      await this.#change(({ routes }) => {
        const route =
          routes.find(isRoute(providerId, connectorId)) ??
          newRoute(providerId, connectorId, occurredAt)
        const observedToolNames = newestNames([...route.observedToolNames, ...names])
        const others = routes.filter((other) => other !== route)
        return { routes: [...others, { ...route, observedToolNames }] }
      })
    }
  }

  async observeIdentity(providerId: string, connectorIds: readonly string[], address: string) {
    const identity = identityOf(address)
    await this.#change(({ routes }) => ({
      routes: routes.map((route) =>
        route.runtimeProviderId === providerId && connectorIds.includes(route.connectorId)
          ? { ...route, ...identity }
          : route,
      ),
    }))
  }

  /** A program that hangs would otherwise hold up every message of the user. */
  async #findOut(providerId: string) {
    const wasSilent = this.#silent.has(providerId)
    const answer = this.refresh(providerId, false)
    await (wasSilent ? Promise.race([answer, wait(patienceMs, undefined, { ref: false })]) : answer)
  }

  async #ask(providerId: string, isWanted: () => boolean) {
    const listing = await this.#needs.providers[providerId]?.()
    if (isWanted() && listing?.isWhole === false) this.#silent.add(providerId)
    const checkedAt = new Date().toISOString()
    await this.#change(({ listedProviderIds, routes }) => {
      if (!isWanted()) return {}
      return {
        routes: refreshed(routes, providerId, listing?.connectors ?? [], checkedAt),
        listedProviderIds: listing?.isWhole
          ? [...new Set([...listedProviderIds, providerId])]
          : listedProviderIds,
      }
    })
  }

  async #load() {
    this.#held ??= (await this.#file.read()) ?? emptyCatalog
    return this.#held
  }

  /** Each change begins with what the one before has left. */
  async #change(change: (catalog: Catalog) => Partial<Catalog>) {
    let isNews = false
    this.#held = await this.#file.update((stored = emptyCatalog) => {
      const changed = { ...stored, ...change(stored) }
      isNews = contentOf(stored) !== contentOf(changed)
      return changed
    })
    if (isNews) this.#needs.changed()
  }
}

function refreshed(
  routes: ConnectorCatalogRoute[],
  providerId: string,
  found: FoundConnector[],
  checkedAt: string,
) {
  const current = found.map((connector) => {
    const known = routes.find(isRoute(providerId, connector.connectorId))
    const route = known ?? newRoute(providerId, connector.connectorId, checkedAt)
    return { ...foundRoute(connector, route), checkedAt }
  })
  const others = routes
    .filter((route) => !current.some(isRoute(route.runtimeProviderId, route.connectorId)))
    .map((route) =>
      route.runtimeProviderId === providerId ? { ...route, ...unconfirmed, checkedAt } : route,
    )
  return [...others, ...current]
}

const unconfirmed = {
  connectionState: 'unknown',
  detail: 'The runtime connector inventory could not be refreshed.',
} as const

function foundRoute(
  { toolNames = [], toolPattern, accountAddress, ...connector }: FoundConnector,
  known: ConnectorCatalogRoute,
): ConnectorCatalogRoute {
  return {
    ...known,
    ...connector,
    ...(toolPattern && { allowedToolPatterns: [toolPattern] }),
    observedToolNames: newestNames([...known.observedToolNames, ...toolNames]),
    ...(accountAddress !== undefined && identityOf(accountAddress)),
  }
}

function newRoute(
  providerId: string,
  connectorId: string,
  checkedAt: string,
): ConnectorCatalogRoute {
  const displayName = connectorDisplayName(connectorId)
  return {
    connectorId,
    displayName,
    kind: isToolConnector(connectorId) ? 'tool' : 'connector',
    runtimeProviderId: providerId,
    runtimeDisplayName: providerDisplayName(providerId),
    sourceDisplayName: providerDisplayName(providerId),
    connectionState: 'unknown',
    checkedAt,
    detail: 'Discovered from the active runtime.',
    allowedToolPatterns: [],
    observedToolNames: [],
    identityRevisionHash: null,
    accountAddress: null,
  }
}

function identityOf(address: string | null) {
  return {
    accountAddress: address,
    identityRevisionHash: address && hashAccountAddress(address),
  }
}

function isRoute(providerId: string, connectorId: string) {
  return (route: ConnectorCatalogRoute) =>
    route.runtimeProviderId === providerId && route.connectorId === connectorId
}

/** A name that comes again counts as new. */
function newestNames(names: string[]) {
  return [...new Set(names.reverse())].slice(0, mostToolNames).reverse()
}

/** All but the time at which it was found. */
function contentOf({ routes }: Catalog) {
  return JSON.stringify(routes.map(({ checkedAt: _, ...route }) => route))
}
