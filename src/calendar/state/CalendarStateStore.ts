import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import * as z from 'zod'
import { diagnostics } from '../../shared/diagnostics/DiagnosticsFacade.ts'
import { systemErrorCode } from '../../shared/errors/storageErrors.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { FileSnapshotCache } from '../../shared/node/storage/FileSnapshotCache.ts'
import { isDamage } from '../../shared/node/storage/RecordFile.ts'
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
import { eventListSchema, progressFrameSchema } from './checkScanProgress.ts'
import { encodeState } from './encodeState.ts'
import { checkEvents } from './keptEvents.ts'

/** Of an account without its events, which are checked apart. */
const accountFrameSchema = calendarAccountStateSchema.extend({
  events: eventListSchema,
  scanCheckpoint: calendarAccountStateSchema.shape.scanCheckpoint
    .unwrap()
    .extend({ progress: progressFrameSchema })
    .optional(),
})
const fileFrameSchema = calendarStateFileSchema.extend({
  accounts: z.record(z.string(), accountFrameSchema),
})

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
    change: (account: CalendarAccountState) => CalendarAccountState | Promise<CalendarAccountState>,
    check?: WriteCheck,
  ): Promise<void> {
    return this.#inOrder(async () => {
      await check?.()
      const { version, accounts } = await this.#load()
      const changed = await change(accounts[identityKey] ?? emptyAccount(identityKey))
      // The others were checked when they came.
      const account = await checkAccount(accountFrameSchema.parse(changed))
      const state = freeze({ version, accounts: freeze({ ...accounts, [identityKey]: account }) })
      await writeFileAtomically(this.#file, await encodeState(state), check)
      this.#known = { revision: await this.#snapshots.revision(), state }
    })
  }

  #inOrder<T>(work: () => Promise<T>) {
    return this.#queue.run('state', work)
  }

  async #load(): Promise<CalendarStateFile> {
    const revision = await this.#snapshots.revision()
    if (this.#known && this.#known.revision === revision) return this.#known.state
    const state = await this.#parse()
    // While it is being read it may be replaced, for instance by a restored backup.
    if (revision === (await this.#snapshots.revision())) this.#known = { revision, state }
    return state
  }

  async #parse() {
    try {
      const text = await readFile(this.#file, 'utf8')
      const { version, accounts } = fileFrameSchema.parse(JSON.parse(text))
      const checked: CalendarStateFile['accounts'] = {}
      for (const [key, account] of Object.entries(accounts)) {
        checked[key] = await checkAccount(account)
      }
      return freeze({ version, accounts: freeze(checked) })
    } catch (failure) {
      if (systemErrorCode(failure) === 'ENOENT') return defaultCalendarState()
      if (!isDamage(failure)) throw failure
      // The calendars still hold all of it; a file that nobody can read would end their refresh.
      diagnostics.capture('storage.failed', failure, { resource: 'calendar' })
      await rename(this.#file, `${this.#file}.damaged`)
      return defaultCalendarState()
    }
  }
}

async function checkAccount(account: CalendarAccountState): Promise<CalendarAccountState> {
  const events = await checkEvents(account.events)
  const { scanCheckpoint } = account
  if (!scanCheckpoint) return freeze({ ...account, events })
  const { progress } = scanCheckpoint
  const found = await checkEvents(progress.events)
  return freeze({
    ...account,
    events,
    scanCheckpoint: freeze({ ...scanCheckpoint, progress: freeze({ ...progress, events: found }) }),
  })
}

const freeze = <T extends object>(value: T): T => Object.freeze(value) as T

const emptyAccount = (identityKey: string): CalendarAccountState => ({
  identityKey,
  events: [],
  coverage: [],
  lastAttemptAt: null,
  issue: null,
})
