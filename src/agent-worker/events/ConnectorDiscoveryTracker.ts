import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { matchesToolPattern } from '../../shared/runtime/matchesToolPattern.ts'

/** Follows how a run finds and reads its connector tools, to explain a run that read nothing. */
export class ConnectorDiscoveryTracker {
  /** Tool names; one that ends in `*` stands for every name that begins like it. */
  #allowed: readonly string[]
  #tools = new Set<string>()
  #initToolSearchAvailable = false
  #searchAttempts = 0
  #searchFailures = 0
  #sourceAttempts = 0
  #sourceSucceeded = 0
  #sourceFailures = 0
  #sourceDenied = 0

  constructor(allowed: readonly string[]) {
    this.#allowed = allowed
  }

  /** Takes the names of the tools with which the session began. */
  initialized(toolNames: readonly string[]) {
    this.#initToolSearchAvailable = toolNames.includes('ToolSearch')
    this.discovered(toolNames)
  }

  discovered(toolNames: readonly string[]) {
    for (const name of toolNames) {
      if (this.#allowed.some((pattern) => matchesToolPattern(pattern, name))) this.#tools.add(name)
    }
  }

  searching() {
    this.#searchAttempts += 1
  }

  searchFailed() {
    this.#searchFailures += 1
  }

  attempted() {
    this.#sourceAttempts += 1
  }

  denied() {
    this.#sourceDenied += 1
  }

  finished(succeeded: boolean) {
    if (succeeded) this.#sourceSucceeded += 1
    else this.#sourceFailures += 1
  }

  /** The run was to have connector tools and saw none. */
  get missing() {
    return this.#allowed.length > 0 && this.#tools.size === 0 && this.#sourceAttempts === 0
  }

  /** Why the run read from no connector; null when it tried, or had none to read from. */
  get readFailure() {
    if (this.#allowed.length === 0 || this.#sourceAttempts > 0) return null
    const couldHaveRead =
      this.#tools.size > 0 ||
      this.#searchFailures > 0 ||
      (this.#initToolSearchAvailable && this.#searchAttempts === 0)
    return couldHaveRead ? 'incomplete-coverage' : 'connector-unavailable'
  }

  report() {
    diagnostics.emit('connector.discovery', {
      provider: 'claude',
      stage: 'discovery',
      available: !this.missing,
      initToolSearchAvailable: this.#initToolSearchAvailable,
      requestedTools: this.#allowed.length,
      discoveredTools: this.#tools.size,
      searchAttempts: this.#searchAttempts,
      searchFailures: this.#searchFailures,
      sourceAttempts: this.#sourceAttempts,
      sourceSucceeded: this.#sourceSucceeded,
      sourceFailures: this.#sourceFailures,
      sourceDenied: this.#sourceDenied,
    })
  }
}
