/*
 * Offers the apps of the user's ChatGPT account, beside the browser tools, as sources. #load
 * connects, checks the account, makes sure of a thread and lists the tools; #list keeps that
 * result briefly and shares it. listConnectors asks the apps for their account's address and notes
 * each link in #identified, and call runs an app's tool only if its link is the noted one. So a
 * listed tool can't be used until its account has been looked at, and a switched account blocks
 * the app until then.
 */
import { diagnostics } from '../../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { classifySourceFailure } from '../../../shared/node/errors/classifySourceFailure.ts'
import { accountAddressSchema } from '../../../shared/records/externalAccounts.ts'
import type { ConnectorListing, FoundConnector } from '../../connectors/ConnectorCatalog.ts'
import { connectorDisplayName } from '../../connectors/connectorIds.ts'
import type { ProviderSources } from '../../tools/sourcePorts.ts'
import { askAppServer } from '../appServerMessages.ts'
import type { JsonRpcStdioClient } from '../JsonRpcStdioClient.ts'
import { browserOperationOf } from './browserOperations.ts'
import type { ChatGptBrowserBridge } from './ChatGptBrowserBridge.ts'
import { type AppTool, listAppTools, sourceServers } from './listAppTools.ts'

interface Needs {
  connect(): Promise<JsonRpcStdioClient>
  browser: Pick<ChatGptBrowserBridge, 'tools' | 'listConnectors' | 'call'>
  workspacePath: string
  /** An app is connected to an account that nobody has identified yet. */
  accountsChanged(): Promise<void>
}

interface Listing {
  client: JsonRpcStdioClient
  threadId: string
  tools: Map<string, AppTool>
}

/** The user may connect an app to another account at any time. */
const listingHoldsMs = 2000
const callLimitMs = 60_000
const profileLimitMs = 45_000

/** The mail, calendars and files that the user has connected in ChatGPT. */
export class CodexSourceCatalog implements ProviderSources {
  #needs: Needs
  /**
   * While loading, until is infinite, so that simultaneous callers share one load.
   */
  #listing: { ended: Promise<Listing>; until: number } | null = null
  /**
   * Belongs to one client and outlives the listing, so that a reload needs no new thread.
   */
  #thread: Pick<Listing, 'client' | 'threadId'> | null = null
  /** By connector, the account whose address the user's choices go by. */
  #identified = new Map<string, string>()
  /**
   * By link, the last address that an app told; it serves when a later profile call fails.
   */
  #addresses = new Map<string, string>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Somebody else may be signed in to ChatGPT now. */
  forget() {
    // All four go together: a link or address that stayed would carry what was learnt of the
    // former user over to the new one.
    this.#listing = null
    this.#thread = null
    this.#identified.clear()
    this.#addresses.clear()
  }

  async tools() {
    const browserTools = await this.#needs.browser.tools()
    try {
      const tools = [...(await this.#list()).tools.values()]
      // What the user allows depends on whose accounts they are.
      if (!tools.every((tool) => this.#isIdentified(tool))) await this.#needs.accountsChanged()
      return [...browserTools, ...tools.map(({ definition }) => definition)]
    } catch (failure) {
      // The browser doesn't depend on the apps, so their failure is passed on only when there is
      // nothing else to offer.
      if (browserTools.length === 0) throw failure
      return browserTools
    }
  }

  /** For the catalog of connectors. */
  async listConnectors(): Promise<ConnectorListing> {
    const listing = await this.#list().catch((failure) => {
      diagnostics.capture('connector.failed', failure, { outcome: 'failed' })
      return null
    })
    const browser = await this.#needs.browser.listConnectors()
    // With isWhole false, the caller can tell apps that couldn't be listed from apps that are
    // gone.
    if (!listing) return { connectors: browser, isWhole: false }
    const tools = [...listing.tools.values()]
    // Only connectors with at least one tool stay, as #findAddress takes the first tool without a
    // check.
    const servers = Object.entries(sourceServers).filter(([, connectorId]) =>
      tools.some(({ definition }) => definition.connectorId === connectorId),
    )
    const apps = await Promise.all(
      servers.map(async ([server, connectorId]): Promise<FoundConnector> => {
        const own = tools.filter(({ definition }) => definition.connectorId === connectorId)
        return {
          connectorId,
          displayName: connectorDisplayName(connectorId),
          sourceDisplayName: 'ChatGPT apps',
          connectionState: 'connected',
          detail: 'Available through ChatGPT.',
          toolNames: own.map(({ definition }) => definition.name),
          toolPattern: `mcp__codex_${server}__*`,
          accountAddress: await this.#findAddress(listing, own),
        }
      }),
    )
    return { connectors: [...browser, ...apps], isWhole: true }
  }

  async call(
    toolName: string,
    input: Record<string, unknown>,
    { runId, signal }: { runId: string; signal?: AbortSignal },
  ) {
    if (browserOperationOf(toolName)) {
      return this.#needs.browser.call(toolName, input, { runId, signal })
    }
    signal?.throwIfAborted()
    const listing = await this.#list()
    // Loading may take long, so an abort in between is caught here. The signal isn't handed to the
    // app's call, which callLimitMs bounds.
    signal?.throwIfAborted()
    const tool = listing.tools.get(toolName)
    if (!tool || !this.#isIdentified(tool)) {
      throw new ProductError(
        'runtime-unavailable',
        'The connected source account changed. Refresh connections before continuing.',
      )
    }
    try {
      return await callApp(listing, tool, input, callLimitMs)
    } catch (failure) {
      // The next call finds the program started anew.
      if (listing.client.isClosed) this.#listing = null
      // An operation that starts with list_ or search_ fails as a scan, others as a read:
      // search_email_ids is a scan, batch_read_email a read.
      throw sourceFailure(failure, /^(list|search)_/.test(tool.operation) ? 'scan' : 'read')
    }
  }

  #isIdentified({ definition, linkId }: AppTool) {
    return this.#identified.get(definition.connectorId) === linkId
  }

  /** Undefined when it can't be found out now, but is still the account that it was. */
  async #findAddress(listing: Listing, tools: AppTool[]) {
    // The first tool's link stands for the connector; a tool with another link stays unidentified
    // and can't be called.
    const { definition, linkId } = tools[0]!
    const last = this.#identified.get(definition.connectorId)
    const profile = tools.find(({ operation }) => operation === 'get_profile')
    const answer =
      profile && (await callApp(listing, profile, {}, profileLimitMs).catch(() => undefined))
    const address = accountAddressSchema.safeParse((answer as { email?: unknown })?.email).data
    if (address) this.#addresses.set(linkId, address)
    // Noted even if the address couldn't be read, so the link counts as looked at from here on.
    this.#identified.set(definition.connectorId, linkId)
    const isSame = last === undefined || last === linkId
    // If link A gives way to B and no address of B is known, the answer is null: another account,
    // its address unknown. If A stays, its last known address is used, or undefined when there was
    // none. A first look without an address gives undefined, too.
    return this.#addresses.get(linkId) ?? (isSame ? undefined : null)
  }

  #list() {
    if (this.#listing && performance.now() < this.#listing.until) return this.#listing.ended
    const listing = { ended: this.#load(), until: Number.POSITIVE_INFINITY }
    this.#listing = listing
    listing.ended.then(
      () => {
        // Counted from the end of the load: one that ends at 5000 serves until just before 7000.
        listing.until = performance.now() + listingHoldsMs
      },
      () => {
        // forget or a newer load may have replaced it meanwhile, and a newer one must stay.
        if (this.#listing === listing) this.#listing = null
      },
    )
    return listing.ended
  }

  async #load(): Promise<Listing> {
    const client = await this.#needs.connect()
    const { account } = await askAppServer(client, 'account/read', { refreshToken: false })
    // Without a ChatGPT account there are no apps; an empty listing says so without an error or a
    // thread.
    if (account?.type !== 'chatgpt') return { client, threadId: '', tools: new Map() }
    // A thread is used only with the client that started it, so another client needs its own.
    if (this.#thread?.client !== client) {
      this.#thread = { client, threadId: await this.#startThread(client) }
    }
    const { threadId } = this.#thread
    return { client, threadId, tools: await listAppTools(client, threadId) }
  }

  /** Apps can only be asked from within a thread. No model ever works in this one. */
  async #startThread(client: JsonRpcStdioClient) {
    const { thread } = await askAppServer(client, 'thread/start', {
      cwd: this.#needs.workspacePath,
      ephemeral: true,
      sandbox: 'read-only',
      approvalPolicy: 'never',
      config: {
        'features.shell_tool': false,
        'features.multi_agent': false,
        project_doc_max_bytes: 0,
      },
    })
    return thread.id
  }
}

async function callApp(
  { client, threadId }: Listing,
  { server, nativeName, appId, linkId }: AppTool,
  input: Record<string, unknown>,
  limitMs: number,
) {
  const result = await askAppServer(
    client,
    'mcpServer/tool/call',
    {
      threadId,
      server,
      tool: nativeName,
      arguments: input,
      _meta: { connector_id: appId, link_id: linkId },
    },
    limitMs,
  )
  if (!result.isError) return result.structuredContent ?? result
  const texts = (result.content ?? []).flatMap(({ text }) => text ?? [])
  const message = texts.join('\n').slice(0, 8000)
  // The structured part travels on the error, so that it reaches classifySourceFailure along with
  // the message.
  throw Object.assign(new Error(message), { error: result.structuredContent })
}

function sourceFailure(cause: unknown, stage: 'scan' | 'read') {
  const failure = classifySourceFailure(cause, stage)
  // The app's own text goes to diagnostics and into the cause, while the message stays general.
  diagnostics.capture('connector.failed', cause, { stage, outcome: 'failed' })
  const message = 'The source operation failed. Try again or review the run details.'
  return new ProductError('runtime-unavailable', message, { failure }, { cause })
}
