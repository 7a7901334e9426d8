import { randomUUID } from 'node:crypto'
import { ProductError } from '../shared/errors/ProductError.ts'
import type { BrowserSessionState } from '../shared/records/runtimeStatus.ts'
import { whileWanted } from '../shared/whileWanted.ts'

const timeLimit = 600_000

interface Needs {
  /** As the user knows the provider. */
  providerName: string
  openLink(url: string): Promise<void>
  writeText(text: string): Promise<void>
}

interface CurrentSignIn {
  id: string
  phase: Exclude<BrowserSessionState['phase'], 'idle'>
  page: string | null
  stop: AbortController
}

/** What the work of a sign-in tells and learns. */
export interface SignInProgress {
  /** Aborted as soon as the sign-in has ended, in whatever way. */
  signal: AbortSignal
  /** The page is known: the user can open it and copy its address. */
  pageFound(address: string): void
  /** Opens that page. Where no browser starts, the user still has the address. */
  openPage(): Promise<void>
}

/** A sign-in that the user completes in the browser, one at a time. */
export class BrowserSignIn {
  #needs: Needs
  #current: CurrentSignIn | null = null

  constructor(needs: Needs) {
    this.#needs = needs
  }

  state(): BrowserSessionState {
    const { id = null, phase = 'idle', page = null } = this.#current ?? {}
    return { sessionId: id, phase, canOpen: page !== null }
  }

  /** Ends with its work, or with `cancelled` when the user gives up or ten minutes have passed. */
  async start(work: (progress: SignInProgress) => Promise<void>) {
    if (this.#current) throw new ProductError('conflict', 'Sign-in is already in progress.')
    const stop = new AbortController()
    const signIn: CurrentSignIn = { id: randomUUID(), phase: 'starting', page: null, stop }
    this.#current = signIn
    const timer = setTimeout(() => this.cancel(signIn.id), timeLimit)
    try {
      await whileWanted(
        work({
          signal: stop.signal,
          pageFound(address) {
            signIn.page = address
            signIn.phase = 'waiting'
          },
          openPage: () => this.open(signIn.id),
        }),
        stop.signal,
      )
    } finally {
      clearTimeout(timer)
      this.#current = null
      stop.abort()
    }
  }

  async open(sessionId: string) {
    const signIn = this.#find(sessionId)
    if (!signIn?.page) return
    try {
      await this.#needs.openLink(signIn.page)
      signIn.phase = 'waiting'
    } catch {
      signIn.phase = 'browser-unavailable'
    }
  }

  async copy(sessionId: string) {
    const page = this.#find(sessionId)?.page
    if (page) await this.#needs.writeText(page)
  }

  /** Without an id, whichever sign-in is in progress. */
  cancel(sessionId?: string) {
    const signIn = sessionId === undefined ? this.#current : this.#find(sessionId)
    const { providerName } = this.#needs
    signIn?.stop.abort(new ProductError('cancelled', `${providerName} sign-in was not completed.`))
  }

  /** A window may still show a sign-in that has ended. */
  #find(sessionId: string) {
    return this.#current?.id === sessionId ? this.#current : null
  }
}
