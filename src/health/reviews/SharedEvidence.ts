import type { ConnectorRead, ReadWatcher } from '../../runtime/policy/connectorPorts.ts'
import { type TimeLimit, timeLeft } from '../../runtime/stages/stageBudgets.ts'
import { asMap } from '../../shared/asMap.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { hashCanonicalJson } from '../../shared/node/hashCanonicalJson.ts'

interface Options extends TimeLimit {
  mostReads: number
  signal: AbortSignal
}

/** One answer of a mailbox. */
interface Entry {
  key: string
  externalAccountId: string
  providerId: string
  toolName: string
  input: Record<string, unknown>
  observedAt: string
  output: unknown
}

interface Kept {
  entry: Entry
  bytes: number
  expiresAt: number
}

const mostEntries = 100
const mostBytes = 2 * 1024 * 1024
const mostBytesOfEntry = 128 * 1024
const mostBytesOfContext = 48 * 1024
const lifetimeMs = 300_000

/**
 * What the runs of one review have read in the user's mailboxes, so that none of them reads the same
 * again, and all together no more than they may. Nothing of it is written anywhere.
 */
export class EvidenceHandle {
  reads = 0
  #options: Options
  /** Identity of the accounts and rights under which it was read. */
  #authority: () => Promise<unknown>
  #scope = ''
  /** The oldest first. */
  #kept = new Map<string, Kept>()
  #runs = new Map<string, string>()
  #isClosed = false

  constructor(options: Options, authority: () => Promise<unknown>) {
    this.#options = options
    this.#authority = authority
  }

  get remainingReads() {
    return Math.max(0, this.#options.mostReads - this.reads)
  }

  async attach(runId: string) {
    await this.#refresh()
    this.#runs.set(runId, this.#scope)
  }

  knows(runId: string) {
    return this.#runs.has(runId)
  }

  /** The newest answers, as far as a prompt has room for them. */
  async context() {
    await this.#refresh()
    const texts: string[] = []
    let bytes = 2
    for (const { entry } of [...this.#kept.values()].reverse()) {
      const text = JSON.stringify(entry)
      const added = Buffer.byteLength(text) + 1
      if (bytes + added > mostBytesOfContext) continue
      bytes += added
      texts.push(text)
    }
    return texts.length ? `[${texts.join(',')}]` : undefined
  }

  admitRead() {
    if (!this.#isOpen() || this.remainingReads === 0) return false
    this.reads += 1
    return true
  }

  keep(read: ConnectorRead, output: unknown) {
    const { operation, account, runId, toolName, input, occurredAt } = read
    const isCurrent = this.#isOpen() && this.#runs.get(runId) === this.#scope
    const isMail = operation.capability.startsWith('email.')
    if (!isCurrent || !isMail || !account || asMap(output)?.isError === true) return
    const { externalAccountId } = account
    const { runtimeProviderId: providerId } = operation
    const key = hashCanonicalJson([externalAccountId, providerId, toolName, input])
    const observedAt = occurredAt
    const entry = { key, externalAccountId, providerId, toolName, input, observedAt, output }
    const bytes = Buffer.byteLength(JSON.stringify(entry))
    if (bytes > mostBytesOfEntry) return
    this.#kept.delete(key)
    while (this.#kept.size >= mostEntries || this.#bytes() + bytes > mostBytes) {
      this.#kept.delete(this.#kept.keys().next().value!)
    }
    this.#kept.set(key, { entry, bytes, expiresAt: Date.now() + lifetimeMs })
  }

  /** Without a key, what there is; otherwise one whole answer, or null. */
  async read(runId: string, key?: string) {
    await this.#refresh()
    if (this.#runs.get(runId) !== this.#scope) {
      const guidance = 'Account access changed. Read the source again with current authority.'
      return { entries: [], guidance }
    }
    if (key) return this.#kept.get(key)?.entry ?? null
    return { entries: [...this.#kept.values()].map(({ entry: { output: _, ...rest } }) => rest) }
  }

  close() {
    this.#isClosed = true
    this.#kept.clear()
  }

  /** What was read with other rights must not be seen any more. */
  async #refresh() {
    this.#assertOpen()
    const scope = hashCanonicalJson(await this.#authority())
    this.#assertOpen()
    if (scope !== this.#scope) this.#kept.clear()
    this.#scope = scope
    for (const [key, { expiresAt }] of this.#kept) {
      if (expiresAt <= Date.now()) this.#kept.delete(key)
    }
  }

  #isOpen() {
    const { signal } = this.#options
    return !this.#isClosed && !signal.aborted && timeLeft(this.#options) > 0
  }

  #assertOpen() {
    if (this.#isOpen()) return
    throw new ProductError('cancelled', 'Reconciliation evidence session ended.')
  }

  #bytes() {
    return [...this.#kept.values()].reduce((sum, { bytes }) => sum + bytes, 0)
  }
}

/** Lets the runs of a review share what they read in the user's mailboxes. */
export class SharedEvidence implements ReadWatcher {
  #authority: () => Promise<unknown>
  /** Closed ones too, as long as their runs may still try to read. */
  #handles: EvidenceHandle[] = []

  constructor(authority: () => Promise<unknown>) {
    this.#authority = authority
  }

  open(options: Options) {
    const handle = new EvidenceHandle(options, this.#authority)
    this.#handles = [...this.#handles, handle].slice(-20)
    return handle
  }

  /** Runs of other work are not limited here. */
  admitRead({ runId }: ConnectorRead) {
    return this.#of(runId)?.admitRead() ?? true
  }

  readSucceeded(read: ConnectorRead, output: unknown) {
    this.#of(read.runId)?.keep(read, output)
  }

  async read(runId: string, key?: string) {
    const handle = this.#of(runId)
    if (handle) return handle.read(runId, key)
    const message = 'Shared evidence is available only during an active reconciliation review.'
    throw new ProductError('unsupported', message)
  }

  #of(runId: string) {
    return this.#handles.find((handle) => handle.knows(runId))
  }
}
