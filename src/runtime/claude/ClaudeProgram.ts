/*
 * Looks for a Claude Code executable and turns what it prints into a health record. A look walks
 * the candidates in order, asks each for its identity, and asks the first one that is there about
 * its sign-in. An unusable program is an ordinary status with a code and a failure, not an
 * exception. The latest look is kept as a promise, so callers that come while it runs share it
 * instead of starting more processes.
 */
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import type { SourceFailure } from '../../shared/errors/sourceFailure.ts'
import type { RuntimeHealth } from '../../shared/records/runtimeStatus.ts'
import { ProgramIdentity } from '../ProgramIdentity.ts'
import { runAgentCommand } from '../runAgentCommand.ts'
import { type ClaudeAccount, isWithoutSubscription, readClaudeAccount } from './claudeAccount.ts'
import { claudeCandidates } from './claudeCandidates.ts'
import { discoveryEnvironment } from './claudeFolders.ts'

/** The state of Claude Code on this computer, and who is signed in to it. */
export interface ClaudeStatus {
  health: RuntimeHealth
  /** Known when the program could not tell its state. */
  failure: SourceFailure | null
  /**
   * Also set for an account that is signed out; null when no single account could be read or none
   * was asked for.
   */
  account: ClaudeAccount | null
}

const limits = { timeoutMs: 8000, maximumBytes: 128_000 }
/** Each look starts the program, which takes half a second and more. */
const answerHoldsMs = 2000

/** The user's own Claude Code: finds it, and asks it who is signed in. */
export class ClaudeProgram {
  /**
   * A function, so that a changed setting counts at the next call without a new ClaudeProgram.
   */
  #configuredPath: () => string | null
  /**
   * `path` is the configured path that the look began with, not the executable it found. `until`
   * is on the clock of performance.now().
   */
  #answer: { path: string | null; status: Promise<ClaudeStatus>; until: number } | null = null
  #identity = new ProgramIdentity(limits)

  /** Without a configured path, the usual places are searched. */
  constructor(configuredPath: () => string | null) {
    this.#configuredPath = configuredPath
  }

  /** As it was at most two seconds ago. */
  inspect() {
    const answer = this.#answer
    // Without an answer the left side is undefined, which equals neither a path nor null, so a
    // first call always starts a look. A changed path does the same, however fresh the answer is.
    if (answer?.path === this.#configuredPath() && performance.now() < answer.until) {
      return answer.status
    }
    return this.inspectAnew()
  }

  /**
   * Starts a look even if one is running or still holds. The new one takes its place at once, so
   * later calls of inspect() join it.
   */
  inspectAnew() {
    const path = this.#configuredPath()
    // No deadline while the look runs; it is set at the end, so a slow look doesn't use up its own
    // time. One that runs from 1000 to 1600 ms holds until 3600. The callback changes this object
    // and not the field, so an older look can't prolong a newer one.
    const answer = { path, status: this.#discover(path), until: Number.POSITIVE_INFINITY }
    this.#answer = answer
    answer.status.finally(() => {
      answer.until = performance.now() + answerHoldsMs
    })
    return answer.status
  }

  /** The account may be another one now. */
  forget() {
    // A look that is running goes on and still answers those who wait for it, but the next
    // inspect() starts another.
    this.#answer = null
  }

  async #discover(configuredPath: string | null): Promise<ClaudeStatus> {
    const status = await this.#findFirst(configuredPath)
    const { executablePath, version, code } = status.health
    // Only a number of three parts is reported: 'Claude 2.1.0' gives '2.1.0'. 'Claude 2.1' is
    // enough for #check but gives undefined here, and the field is left out.
    const runtimeVersion = /\d+\.\d+\.\d+/.exec(version ?? '')?.[0]
    // Available means that a program was found, even one that can't be used; the next event is
    // true for 'ready' alone.
    diagnostics.emit('runtime.discovery', {
      stage: 'discovery',
      available: executablePath !== null,
      ...(runtimeVersion && { runtimeVersion }),
    })
    diagnostics.emit('runtime.authentication', {
      stage: 'authentication',
      available: code === 'ready',
    })
    return status
  }

  /** One that is there counts even when it can't be used: the user is to learn why. */
  async #findFirst(configuredPath: string | null) {
    // One after the other, so that no program behind the first usable or broken one is started.
    for (const path of await claudeCandidates(configuredPath, discoveryEnvironment())) {
      const status = await this.#check(path)
      if (status) return status
    }
    const message = 'Install Claude Code or select its executable.'
    return statusOf(null, null, 'missing-executable', message, { failure: failed('not-found') })
  }

  /**
   * Null means that there is nothing to run at this path and the search goes on. Every status,
   * good or bad, ends it.
   */
  async #check(path: string): Promise<ClaudeStatus | null> {
    const identity = await this.#identity.ask(path)
    if (!identity || identity.failure?.code === 'not-found') return null
    const { failure } = identity
    if (failure) {
      return statusOf(path, null, 'provider', 'The selected runtime could not be checked.', {
        failure,
      })
    }
    const output = `${identity.stdout}\n${identity.stderr}`.trim()
    // The first line, cut to 200 characters, stands for the version; a program that prints nothing
    // gives null.
    const version = output.split('\n')[0]!.slice(0, 200) || null
    // Both the name and a number are needed, anywhere in the output: 'compiler 3.2.1' has the
    // number but not the name.
    if (!/\b(claude|anthropic)\b/i.test(output) || !/\d+\.\d+/.test(output)) {
      const message = 'The selected executable does not identify as Claude Code.'
      return statusOf(path, version, 'unsupported-version', message, {
        failure: failed('invalid-request'),
      })
    }
    return readSignIn(path, version)
  }
}

async function readSignIn(path: string, version: string | null) {
  const command = await runAgentCommand(path, ['auth', 'status', '--json'], limits)
  // A program that is signed out may also say so by failing.
  const account = readClaudeAccount(`${command.stdout}\n${command.stderr}`)
  // Has to come before the check of loggedIn, which an account with a key would pass as well, and
  // so be called ready.
  if (account && isWithoutSubscription(account)) {
    const message =
      'Claude Code is signed in without a Claude subscription. Connecting replaces that sign-in.'
    return statusOf(path, version, 'unauthenticated', message, {
      account,
      failure: failed('authentication'),
    })
  }
  if (account?.loggedIn) {
    const message = 'Claude Code is installed and signed in.'
    return statusOf(path, version, 'ready', message, { account })
  }
  if (account) {
    const message = 'The Claude Code command-line runtime is installed but needs its own sign-in.'
    return statusOf(path, version, 'unauthenticated', message, {
      account,
      failure: failed('authentication'),
    })
  }
  // Reached only when no single account could be read. A command that failed keeps its own
  // failure; one that ran but printed something like 'Yes' gets 'unavailable'.
  const message = command.failure
    ? 'Claude Code could not check its sign-in status.'
    : 'Claude Code returned an unrecognized sign-in status.'
  const failure = command.failure ?? failed('unavailable')
  return statusOf(path, version, 'provider', message, { failure })
}

function statusOf(
  executablePath: string | null,
  version: string | null,
  code: RuntimeHealth['code'],
  message: string,
  more: Partial<ClaudeStatus>,
): ClaudeStatus {
  const status = code === 'ready' ? 'healthy' : 'unavailable'
  const checkedAt = new Date().toISOString()
  const health = { status, code, message, executablePath, version, checkedAt } as const
  // `more` comes last, so that it replaces the two nulls.
  return { health, failure: null, account: null, ...more }
}

function failed(code: SourceFailure['code']): SourceFailure {
  return { stage: 'runtime', code, count: 1 }
}
