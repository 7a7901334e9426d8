import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { deepFreeze } from '../../shared/deepFreeze.ts'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { FileSnapshotCache } from '../../shared/node/storage/FileSnapshotCache.ts'
import { removeUnfinishedWrites } from '../../shared/node/storage/unfinishedWrites.ts'
import type { WriteCheck } from '../../shared/node/storage/writeCheck.ts'
import { writeFileAtomically } from '../../shared/node/storage/writeFileAtomically.ts'
import {
  type CalendarAccountState,
  type CalendarStateFile,
  calendarAccountStateSchema,
  calendarStateFileSchema,
  defaultCalendarState,
} from '../../shared/records/calendar.ts'

/**
 * The copy of the user's calendars, in `.tav/calendar` of the workspace. What it answers is frozen
 * and shared by all who ask: with thousands of meetings, a copy for each would hold up the window.
 */
export class CalendarStateStore {
  #folder: string
  #file: string
  #queue = new KeyedSerialQueue()
  #snapshots: FileSnapshotCache<never>
  /** The content of the file as long as it has this revision. */
  #known: { revision: string | undefined; state: CalendarStateFile } | undefined

  constructor(workspacePath: string) {
    this.#folder = join(workspacePath, productFolder, 'calendar', 'v1')
    this.#file = join(this.#folder, 'state.json')
    this.#snapshots = new FileSnapshotCache(this.#file)
  }

  /** Before the first use: removes what killed writes have left. */
  async prepare() {
    await removeUnfinishedWrites(this.#folder)
  }

  read(): Promise<CalendarStateFile> {
    return this.#inOrder(() => this.#load())
  }

  /** An account that nothing is known of yet has an empty state. The change answers a new one. */
  updateAccount(
    identityKey: string,
    change: (account: CalendarAccountState) => CalendarAccountState,
    check?: WriteCheck,
  ): Promise<void> {
    return this.#inOrder(async () => {
      await check?.()
      const { version, accounts } = await this.#load()
      const changed = change(accounts[identityKey] ?? emptyAccount(identityKey))
      // The others were checked when they came.
      const account = deepFreeze(calendarAccountStateSchema.parse(changed))
      const state = Object.freeze({
        version,
        accounts: Object.freeze({ ...accounts, [identityKey]: account }),
      })
      await writeFileAtomically(this.#file, JSON.stringify(state), check)
      this.#known = { revision: await this.#snapshots.revision(), state }
    })
  }

  #inOrder<T>(work: () => Promise<T>) {
    return this.#queue.run('state', work)
  }

  async #load(): Promise<CalendarStateFile> {
    const revision = await this.#snapshots.revision()
    if (this.#known && this.#known.revision === revision) return this.#known.state
    const state = deepFreeze(await this.#parse())
    // While it is being read it may be replaced, for instance by a restored backup.
    if (revision === (await this.#snapshots.revision())) this.#known = { revision, state }
    return state
  }

  async #parse() {
    try {
      return calendarStateFileSchema.parse(JSON.parse(await readFile(this.#file, 'utf8')))
    } catch (failure) {
      if (systemErrorCode(failure) === 'ENOENT') return defaultCalendarState()
      if (!(failure instanceof SyntaxError || failure instanceof z.ZodError)) throw failure
      // The calendars themselves still hold all of it; without a new copy they would never be read again.
      diagnostics.capture('storage.failed', failure, { resource: 'calendar' })
      await rename(this.#file, `${this.#file}.damaged`)
      return defaultCalendarState()
    }
  }
}

const emptyAccount = (identityKey: string): CalendarAccountState => ({
  identityKey,
  events: [],
  coverage: [],
  lastAttemptAt: null,
  issue: null,
})
