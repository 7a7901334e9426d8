/*
 * Signs the user of Claude Code in and out, or switches the account, by running the program's own
 * commands. Every action takes the same path: read the state anew, perform what is needed, read
 * the state again and describe it. The description depends on that last state rather than on what
 * the commands reported. Only one action runs at a time.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { RuntimeDescriptor, RuntimeHealth } from '../../shared/records/runtimeStatus.ts'
import { BrowserSignIn } from '../BrowserSignIn.ts'
import { describeRuntime } from '../describeRuntime.ts'
import type { RuntimeSetup } from '../ProviderRuntime.ts'
import { runAgentCommand } from '../runAgentCommand.ts'
import type { ClaudeProgram } from './ClaudeProgram.ts'
import { signInWithClaude } from './signInWithClaude.ts'

interface Needs {
  program: ClaudeProgram
  openLink(url: string): Promise<void>
  writeText(text: string): Promise<void>
}

interface AccountAction {
  name: string
  isDone(health: RuntimeHealth): boolean
  perform(executablePath: string, health: RuntimeHealth): Promise<unknown>
}

/** What the user does with the account of Claude Code. Who asks during an action gets its outcome. */
export class ClaudeCodeSetup implements RuntimeSetup {
  readonly authentication: BrowserSignIn
  #program: ClaudeProgram
  #current: Promise<RuntimeDescriptor> | null = null

  constructor({ program, ...desktop }: Needs) {
    this.#program = program
    this.authentication = new BrowserSignIn({ providerName: 'Claude', ...desktop })
  }

  async inspect() {
    const { health } = await this.#program.inspect()
    return describeRuntime('anthropic', health)
  }

  authenticate() {
    return this.#act({
      name: 'sign-in',
      isDone: isSignedIn,
      // Someone already signed in needs no login, so the action merely confirms the account.
      perform: async (path, health) => isSignedIn(health) || this.#logIn(path),
    })
  }

  signOut() {
    return this.#act({
      name: 'sign-out',
      isDone: isSignedOut,
      perform: async (path, health) => isSignedOut(health) || this.#logOut(path),
    })
  }

  switchAccount() {
    return this.#act({
      name: 'account switch',
      isDone: isSignedIn,
      perform: async (path, health) => {
        // The login is reached if nobody was signed in or the logout went well. After a failed
        // logout the old account stays.
        if (isSignedOut(health) || (await this.#logOut(path))) await this.#logIn(path)
      },
    })
  }

  #act(action: AccountAction) {
    // A second caller gets the running promise even if it asked for another action. It is cleared
    // on failure too, so that the next try isn't stuck with an old outcome.
    this.#current ??= this.#perform(action).finally(() => {
      this.#current = null
    })
    return this.#current
  }

  /** Whatever the program says meanwhile, the state that it is left in counts. */
  async #perform({ name, isDone, perform }: AccountAction) {
    const before = await this.#program.inspectAnew()
    const { executablePath } = before.health
    // Without a program there is nothing to run, and its health already tells why.
    if (!executablePath) return describeRuntime('anthropic', before.health)
    await perform(executablePath, before.health)
    const { health } = await this.#program.inspect()
    const message = `Claude Code ${name} was not completed. Try again.`
    // If the goal was missed, the health stays as it is and only its message is replaced.
    return describeRuntime('anthropic', isDone(health) ? health : { ...health, message })
  }

  async #logIn(path: string) {
    try {
      await this.authentication.start((progress) => signInWithClaude(path, progress))
    } catch (failure) {
      diagnostics.capture('runtime.authentication', failure)
    }
    // Also needed after a failure, since otherwise the inspection that follows could repeat what
    // was known before the attempt.
    this.#program.forget()
  }

  /** Answers whether the command went well. */
  async #logOut(path: string) {
    const limits = { timeoutMs: 30_000, maximumBytes: 128_000 }
    const { failure } = await runAgentCommand(path, ['auth', 'logout'], limits)
    this.#program.forget()
    return failure === null
  }
}

function isSignedOut({ code }: RuntimeHealth) {
  return code === 'unauthenticated'
}

function isSignedIn(health: RuntimeHealth) {
  // Every code but 'unauthenticated' counts as signed in, not just 'ready'.
  return !isSignedOut(health)
}
