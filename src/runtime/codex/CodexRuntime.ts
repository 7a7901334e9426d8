/*
 * Joins the agent's connection, its runs, the browser sign-in and the account generation into one
 * runtime. Questions go out over a shared connection; what the agent sends unasked goes from the
 * connection to the runs, which in turn call back for the account check and the known skills.
 * Catalogs and usage turn a failure into an "unavailable" record, whereas starting a run,
 * connecting and signing out reject. Steps that wait before they connect first take the
 * connection's period, so that a dispose() in between stops them instead of letting them start
 * another agent.
 */
import { join } from 'node:path'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { assertProviderAccess } from '../../shared/node/runProviderFree.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import type {
  ModelCatalog,
  RuntimeDescriptor,
  RuntimeHealth,
  SkillCatalog,
  UsageReport,
} from '../../shared/records/runtimeStatus.ts'
import { BrowserSignIn } from '../BrowserSignIn.ts'
import { describeRuntime } from '../describeRuntime.ts'
import type { ProviderRuntime, RuntimeSetup } from '../ProviderRuntime.ts'
import type { RuntimePorts } from '../RuntimePorts.ts'
import { runtimeCapabilities } from '../runtimeCapabilities.ts'
import { accountChangedError, unusableRuntime } from '../unusableRuntime.ts'
import { AccountGeneration } from './AccountGeneration.ts'
import { askAppServer } from './appServerMessages.ts'
import { CodexConnection } from './CodexConnection.ts'
import { CodexRuns } from './CodexRuns.ts'
import { modelEntries, skillEntries, usageWindows } from './catalogs.ts'
import { readChatGptAccount, signInWithChatGpt } from './signInWithChatGpt.ts'
import type { Skill } from './turnInput.ts'

interface Needs {
  /** A folder of this runtime's own, in which the agent keeps its threads, too. */
  stateDirectory: string
  /** The program that the user has chosen. */
  configuredExecutablePath(): string | null
  /**
   * Neither this nor writeText is used by the runtime itself: the constructor gathers both into
   * "desktop" and hands them to BrowserSignIn.
   */
  openLink(url: string): Promise<void>
  writeText(text: string): Promise<void>
  ports: RuntimePorts
}

const provider = { schemaVersion: 1, providerId: 'openai', providerDisplayName: 'ChatGPT' } as const

/** ChatGPT, through the Codex program of the user. One serves the whole application. */
export class CodexRuntime implements ProviderRuntime, RuntimeSetup {
  readonly authentication: BrowserSignIn
  #connection: CodexConnection
  #runs: CodexRuns
  #generation: AccountGeneration
  /**
   * Empty until a skill catalog has been read, then replaced as a whole. A failed reading leaves
   * the earlier skills in place.
   */
  #skills: ReadonlyMap<string, Skill> = new Map()
  #authenticating: Promise<RuntimeDescriptor> | null = null

  constructor({ stateDirectory, configuredExecutablePath, ports, ...desktop }: Needs) {
    this.authentication = new BrowserSignIn({ providerName: 'ChatGPT', ...desktop })
    this.#generation = new AccountGeneration(join(stateDirectory, 'account-generation'))
    // The connection and the runs need each other. These callbacks look up #runs when they are
    // called, which works because nothing may arrive before the constructor has assigned it below.
    this.#connection = new CodexConnection({
      stateDirectory,
      configuredExecutablePath,
      onNotification: (method, parameters) => this.#runs.receive(method, parameters),
      onRequest: (method, parameters) => this.#runs.answer(method, parameters),
      onClosed: () => this.#runs.disconnect(),
    })
    this.#runs = new CodexRuns({
      connection: this.#connection,
      ports,
      requireAccount: (accountScope) => this.#requireAccount(accountScope),
      // A function and not the map itself, since each reading of the catalog puts a new map in its
      // place.
      skills: () => this.#skills,
    })
  }

  /** The live connection to the agent, or a new one. */
  connect() {
    return this.#connection.open()
  }

  async start(request: RunRequest) {
    assertProviderAccess()
    return this.#runs.start(request)
  }

  cancel(runId: string) {
    return this.#runs.cancel(runId)
  }

  async respondToInteraction(runId: string, requestId: string, answers: Record<string, string[]>) {
    this.#runs.respondToInteraction(runId, requestId, answers)
  }

  dispose() {
    // Sign-in and runs are cancelled before the connection closes, so that they end as cancelled
    // before onClosed could report a disconnect. The runtime stays usable afterwards.
    this.authentication.cancel()
    this.#runs.cancelAll()
    this.#connection.close()
  }

  async inspectHealth(): Promise<RuntimeHealth> {
    // Taken before the first wait. If dispose() comes during the search for the program, open()
    // gets the ended period and not the new one.
    const { period } = this.#connection
    const installation = await this.#connection.findInstallation()
    if (installation.code !== 'ready') return installation
    const found = { ...installation, checkedAt: new Date().toISOString() }
    try {
      const client = await this.#connection.open(period)
      const account = await readChatGptAccount(client)
      if (account) return { ...found, message: 'ChatGPT is connected.' }
      const message = 'Sign in with ChatGPT to continue.'
      // The program works but nobody is signed in. #signIn and #requireAccount both branch on this
      // code, so it must stay distinct from "provider" below.
      return { ...found, status: 'unavailable', code: 'unauthenticated', message }
    } catch (failure) {
      diagnostics.capture('runtime.failed', failure)
      const message = 'ChatGPT could not connect. Try reconnecting.'
      return { ...found, status: 'unavailable', code: 'provider', message }
    }
  }

  async inspect(): Promise<RuntimeDescriptor> {
    return describeRuntime('openai', await this.inspectHealth())
  }

  async inspectAccountScope() {
    const account = await readChatGptAccount(await this.connect())
    if (!account) return null
    // The zero character keeps address and generation apart in the hashed text. Without an address
    // the generation alone tells two accounts from each other.
    return sha256Hex(`${account.email ?? 'unknown'}\0${await this.#generation.read()}`)
  }

  /** Returns at once for a signed-in user: the account is then only to be confirmed. */
  authenticate() {
    // Calls made during a sign-in share this promise. It is cleared on success and failure alike,
    // so that a later call begins afresh.
    this.#authenticating ??= this.#signIn().finally(() => {
      this.#authenticating = null
    })
    return this.#authenticating
  }

  async signOut() {
    // No run may go on under the next account.
    this.#runs.cancelAll()
    await (await this.connect()).request('account/logout')
    return this.inspect()
  }

  async switchAccount() {
    // Must finish first: #signIn returns at once unless the user is signed out. If signing out
    // fails, no sign-in begins.
    await this.signOut()
    return this.authenticate()
  }

  async inspectCapabilities() {
    return runtimeCapabilities()
  }

  inspectModelCatalog(): Promise<ModelCatalog> {
    return reported(
      async () => {
        const { data } = await askAppServer(await this.connect(), 'model/list', { limit: 100 })
        return { models: modelEntries(data) }
      },
      { models: [] },
      'ChatGPT models are unavailable. Reconnect to continue.',
    )
  }

  inspectSkillCatalog(workspacePath: string): Promise<SkillCatalog> {
    return reported(
      async () => {
        const client = await this.connect()
        const { data } = await askAppServer(client, 'skills/list', { cwds: [workspacePath] })
        const { skills, entries } = skillEntries(data.flatMap((listed) => listed.skills))
        // Stored only once the whole answer has been read, so that runs and the returned entries
        // rest on the same list.
        this.#skills = skills
        return { skills: entries }
      },
      { skills: [] },
      'ChatGPT skills are unavailable.',
    )
  }

  inspectUsage(): Promise<UsageReport> {
    const unknown = { subscriptionLabel: null, windows: [], extraUsage: null, attribution: [] }
    return reported<ContentOf<UsageReport>>(
      async () => {
        const { rateLimits, rateLimitsByLimitId } = await askAppServer(
          await this.connect(),
          'account/rateLimits/read',
        )
        // Without limits by id, the single set counts as "codex", the id whose window is marked as
        // primary.
        return {
          ...unknown,
          subscriptionLabel: rateLimits.planType ?? null,
          windows: usageWindows(rateLimitsByLimitId ?? { codex: rateLimits }),
          experimental: true,
        }
      },
      { ...unknown, experimental: false },
      'ChatGPT usage is unavailable.',
    )
  }

  async #signIn() {
    const { period } = this.#connection
    const before = await this.inspect()
    // Covers a signed-in user, but also a missing program or a failed connection, which a browser
    // page could not mend.
    if (before.health.code !== 'unauthenticated') return before
    let reason = ''
    try {
      const client = await this.#connection.open(period)
      await this.authentication.start((progress) => signInWithChatGpt(client, progress))
      // Only a completed sign-in gets here, so one that failed leaves the account scope as it was.
      await this.#generation.renew()
    } catch (failure) {
      // After a dispose() this rejects the sign-in. Going on would reach inspect() below, which
      // takes the new period and would start an agent again.
      period.throwIfAborted()
      diagnostics.capture('runtime.authentication', failure)
      reason =
        failure instanceof ProductError ? failure.message : 'The sign-in page could not open.'
    }
    // Asked anew, because the agent decides who is signed in. The reason is shown only if that is
    // still nobody.
    const { health } = await this.inspect()
    return describeRuntime(
      'openai',
      health.code === 'unauthenticated' && reason ? { ...health, message: reason } : health,
    )
  }

  async #requireAccount(accountScope: string | undefined) {
    const { code, message } = await this.inspectHealth()
    if (code !== 'ready') {
      throw unusableRuntime(message, 'installation', {
        code: code === 'unauthenticated' ? 'authentication' : 'unavailable',
      })
    }
    // A request without a scope accepts whoever is signed in. With one, signing out and in again
    // is enough to refuse it, as the generation has changed.
    if (accountScope && accountScope !== (await this.inspectAccountScope())) {
      throw accountChangedError()
    }
  }
}

type ContentOf<Report> = Omit<Report, keyof typeof provider | 'status' | 'message' | 'generatedAt'>

/** A record of the agent's answer, or one that says why there is none. */
async function reported<Content extends object>(
  ask: () => Promise<Content>,
  nothing: Content,
  message: string,
) {
  // Taken before asking, so that a slow answer is not dated later than the state it describes.
  const generatedAt = new Date().toISOString()
  try {
    const content = await ask()
    return { ...provider, ...content, status: 'ready' as const, message: null, generatedAt }
  } catch (failure) {
    diagnostics.capture('runtime.failed', failure)
    return { ...provider, ...nothing, status: 'unavailable' as const, message, generatedAt }
  }
}
