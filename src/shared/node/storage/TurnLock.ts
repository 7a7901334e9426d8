import { randomUUID } from 'node:crypto'
import { lstat, mkdir, readdir, readFile, rename, unlink, writeFile } from 'node:fs/promises'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import * as z from 'zod'
import { ifPresent } from '../../errors/ifPresent.ts'
import { systemErrorCode } from '../../errors/storageErrors.ts'
import { isProcessAlive } from './isProcessAlive.ts'
import { processStart } from './processStart.ts'

interface Options {
  /** The longest wait for a turn, and the failure when it is over. */
  waitMs: number
  busyError: () => Error
  /** Repeats a step on a file while another program holds it open. */
  retry: <T>(step: () => Promise<T>) => Promise<T>
  /** Watches over each look at the claims, which may hang on a bad drive. */
  watch?: <T>(look: () => Promise<T>) => Promise<T>
  /** Raises when nobody waits for the turn any more. */
  assertWanted?: () => void
  /** Learns of each claim of a dead process that was taken away. */
  onReclaimed?: () => void
  /** Learns why the own claim stayed behind. The work's result stands. */
  onCleanupFailed?: (failure: unknown) => void
}

interface Claim {
  name: string
  /** 0 while its owner is still choosing. */
  ticket: number
}

const claimPattern = /^claim-(\d+)-[a-f0-9-]{36}\.json$/
const claimSchema = z.object({
  ticket: z.int().min(0),
  /** When its owner began: once that is gone, another process may get its number. */
  started: z.string().optional(),
})
const maximumClaimBytes = 1024
const pollMs = 20

/**
 * The last work that this process wants to do in each folder. The next one waits for it here: if each
 * looked at the claims of all others, many works at once would take longer and longer.
 */
const lastWorks = new Map<string, Promise<void>>()

const ownStart = processStart(process.pid)

/** The claims that this process works under; any other one with its number is a dead process's. */
const ownClaims = new Set<string>()

/**
 * Lets the works in one folder happen one after the other, whichever processes ask for them. A
 * process takes a numbered claim file, as a customer takes a ticket, and waits for those before it.
 * The claims of dead processes don't count.
 */
export class TurnLock {
  #folder: string
  #options: Options

  constructor(folder: string, options: Options) {
    this.#folder = folder
    this.#options = options
  }

  async run<T>(work: () => Promise<T>): Promise<T> {
    const deadline = performance.now() + this.#options.waitMs
    const previous = lastWorks.get(this.#folder)
    let end = () => {}
    const ended = new Promise<void>((resolve) => {
      end = resolve
    })
    const last = Promise.all([previous, ended]).then(() => {})
    lastWorks.set(this.#folder, last)
    try {
      if (previous) await this.#waitFor(previous, deadline)
      return await this.#runWithClaim(work, deadline)
    } finally {
      end()
      if (lastWorks.get(this.#folder) === last) lastWorks.delete(this.#folder)
    }
  }

  async #waitFor(previous: Promise<void>, deadline: number) {
    let isOver = false
    const over = previous.then(() => {
      isOver = true
    })
    while (!isOver) {
      this.#assertStillWaiting(deadline)
      await Promise.race([over, wait(pollMs)])
    }
  }

  async #runWithClaim<T>(work: () => Promise<T>, deadline: number) {
    const name = `claim-${process.pid}-${randomUUID()}.json`
    const path = join(this.#folder, name)
    ownClaims.add(name)
    try {
      // Announced before choosing: whoever chooses the same number must see that we were choosing.
      await this.#announce(path)
      const others = await this.#otherClaims(name)
      // Without others no number is needed: whoever comes now takes this claim for one that is still
      // choosing, and waits for it.
      if (others.length) await this.#queueUp(name, others, deadline)
      return await work()
    } finally {
      ownClaims.delete(name)
      // A claim that stays behind is taken away by the next process that lists them.
      const removal = this.#options.retry(() => removeIfPresent(path))
      await removal.catch((failure) => this.#options.onCleanupFailed?.(failure))
    }
  }

  async #queueUp(name: string, others: Claim[], deadline: number) {
    const ticket = 1 + Math.max(0, ...others.map((claim) => claim.ticket))
    if (!Number.isSafeInteger(ticket)) throw this.#options.busyError()
    const path = join(this.#folder, name)
    await writeClaim(`${path}.tmp`, ticket)
    await this.#options.retry(() => rename(`${path}.tmp`, path))
    const own = { name, ticket }
    while ((await this.#otherClaims(name)).some((claim) => isBefore(claim, own))) {
      this.#assertStillWaiting(deadline)
      await wait(pollMs)
    }
  }

  async #announce(path: string) {
    try {
      await writeClaim(path, 0)
    } catch (failure) {
      if (systemErrorCode(failure) !== 'ENOENT') throw failure
      await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      await writeClaim(path, 0)
    }
  }

  #assertStillWaiting(deadline: number) {
    this.#options.assertWanted?.()
    if (performance.now() >= deadline) throw this.#options.busyError()
  }

  #otherClaims(ownName: string) {
    const look = () => this.#readOtherClaims(ownName)
    return this.#options.watch ? this.#options.watch(look) : look()
  }

  async #readOtherClaims(ownName: string) {
    const entries = await readdir(this.#folder)
    // While a claim gets its number, a listing may show it under its temporary name alone.
    const names = new Set(entries.map((entry) => entry.replace(/\.tmp$/, '')))
    const claims: Claim[] = []
    for (const name of names) {
      const pid = claimPattern.exec(name)?.[1]
      if (!pid || name === ownName) continue
      const ticket = await this.#readTicket(name, Number(pid))
      if (ticket !== undefined) claims.push({ name, ticket })
    }
    return claims
  }

  /** Nothing when the claim is gone or its owner is. */
  async #readTicket(name: string, pid: number) {
    const path = join(this.#folder, name)
    try {
      const isOwned = pid === process.pid ? ownClaims.has(name) : isProcessAlive(pid)
      const entry = isOwned && (await lstat(path))
      // Its number may have gone to another process when the computer started again.
      if (!entry || entry.mtimeMs < Date.now() - uptime() * 1000) return this.#reclaim(path)
      if (!entry.isFile() || entry.size > maximumClaimBytes) return 0
      const { ticket, started } = claimSchema.parse(JSON.parse(await readFile(path, 'utf8')))
      return started && started !== processStart(pid) ? this.#reclaim(path) : ticket
    } catch (failure) {
      // What cannot be read may be a claim that is being written, so it counts as choosing.
      return systemErrorCode(failure) === 'ENOENT' ? undefined : 0
    }
  }

  async #reclaim(path: string) {
    await this.#removeClaim(path).then(this.#options.onReclaimed, () => {})
    return undefined
  }

  async #removeClaim(path: string) {
    const files = [path, `${path}.tmp`]
    const removals = files.map((file) => this.#options.retry(() => removeIfPresent(file)))
    const results = await Promise.allSettled(removals)
    for (const result of results) if (result.status === 'rejected') throw result.reason
  }
}

function writeClaim(path: string, ticket: number) {
  const claim = JSON.stringify({ ticket, started: ownStart })
  return writeFile(path, claim, { flag: 'wx', mode: 0o600 })
}

/** In one step, which matters at every change; `rm` would take several. */
function removeIfPresent(path: string) {
  return ifPresent(unlink(path))
}

function isBefore(claim: Claim, own: Claim) {
  return claim.ticket < own.ticket || (claim.ticket === own.ticket && claim.name < own.name)
}
