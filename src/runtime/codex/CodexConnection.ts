import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { withSafeGit } from '../../shared/node/withSafeGit.ts'
import type { RuntimeHealth } from '../../shared/records/runtimeStatus.ts'
import { codexIdentity, discoverCodexExecutable } from './discoverCodexExecutable.ts'
import {
  JsonRpcStdioClient,
  type RpcParameters,
  type RpcRequestHandler,
} from './JsonRpcStdioClient.ts'

interface Needs {
  /** Holds what the agent itself keeps. */
  stateDirectory: string
  configuredExecutablePath(): string | null
  onNotification(method: string, parameters: RpcParameters): void
  onRequest: RpcRequestHandler
  /** The agent has ended, or was ended. */
  onClosed(): void
}

/** The one app-server process that serves all work with ChatGPT. It starts when it is needed. */
export class CodexConnection {
  #needs: Needs
  #client: JsonRpcStdioClient | null = null
  #opening: Promise<JsonRpcStdioClient> | null = null
  #installation: Promise<RuntimeHealth> | null = null
  #identity = codexIdentity()
  #period = new AbortController()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /**
   * Aborted by `close`. Work of several steps notes it at its beginning: what began before a close
   * must not start the agent anew, perhaps with a program that the user has replaced.
   */
  get period() {
    return this.#period.signal
  }

  /** The live connection, if there is one. */
  get client() {
    return this.#client
  }

  /** Looks for the program only when none is at work. */
  findInstallation() {
    this.#installation ??= this.#discover()
    return this.#installation
  }

  async open(period = this.period) {
    period.throwIfAborted()
    if (this.#client) return this.#client
    this.#opening ??= this.#launch(period)
    return this.#opening
  }

  /** Ends the agent. The next `open` starts it again. */
  close() {
    this.#period.abort(closedError())
    this.#period = new AbortController()
    this.#forget()
  }

  #forget() {
    this.#client = null
    this.#opening = null
    this.#installation = null
  }

  async #discover() {
    const { period } = this
    const found = await discoverCodexExecutable(
      this.#needs.configuredExecutablePath(),
      this.#identity,
    )
    // The user may install it now.
    if (found.code !== 'ready' && !period.aborted) this.#installation = null
    return found
  }

  async #launch(period: AbortSignal) {
    try {
      const { executablePath, code, message } = await this.findInstallation()
      period.throwIfAborted()
      if (!executablePath || code !== 'ready')
        throw new ProductError('runtime-unavailable', message)
      await mkdir(this.#needs.stateDirectory, { recursive: true, mode: 0o700 })
      period.throwIfAborted()
      const client = this.#startClient(executablePath)
      period.addEventListener('abort', () => client.dispose(), { once: true })
      await client.request('initialize', {
        clientInfo: { name: 'tavrin', title: 'Tavrin', version: '0.1.0' },
        capabilities: { experimentalApi: true },
      })
      client.notify('initialized')
      this.#client = client
      return client
    } catch (failure) {
      period.throwIfAborted()
      this.#forget()
      throw failure
    }
  }

  #startClient(executablePath: string) {
    const { stateDirectory, onNotification, onRequest, onClosed } = this.#needs
    const client = new JsonRpcStdioClient(startAppServer(executablePath, stateDirectory))
    client.on('notification', onNotification)
    client.setRequestHandler(onRequest)
    client.on('closed', () => {
      if (this.#client !== client) return
      this.#forget()
      onClosed()
    })
    return client
  }
}

function startAppServer(program: string, stateDirectory: string): ChildProcessWithoutNullStreams {
  // The user's subscription pays, never a key that happens to lie in the environment.
  const { OPENAI_API_KEY: _, ANTHROPIC_API_KEY: __, ...environment } = process.env
  const settings = [
    'cli_auth_credentials_store="keyring"',
    'forced_login_method="chatgpt"',
    'features.shell_tool=false',
    'features.multi_agent=false',
    'web_search="disabled"',
  ]
  return spawn(
    program,
    ['app-server', '--stdio', ...settings.flatMap((setting) => ['-c', setting])],
    {
      cwd: stateDirectory,
      env: { ...withSafeGit(environment), CODEX_HOME: stateDirectory },
      stdio: 'pipe',
      windowsHide: true,
    },
  )
}

function closedError() {
  return new ProductError('cancelled', 'This runtime connection is closed.')
}
