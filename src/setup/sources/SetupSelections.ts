import { join } from 'node:path'
import * as z from 'zod'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isSameJson } from '../../shared/isSameJson.ts'
import { KeyedSerialQueue } from '../../shared/KeyedSerialQueue.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { keepDamagedFile } from '../../shared/node/storage/keepDamagedFile.ts'
import { RecordFile } from '../../shared/node/storage/RecordFile.ts'
import { mostSetupSources } from '../../shared/records/setupSources.ts'
import { type SetupSourceEntry, setupSourceEntrySchema } from './SetupSourceEntry.ts'

const entriesSchema = z.array(setupSourceEntrySchema)

/** The sources that the user has chosen. They stay in the file for good, also those removed since. */
export class SetupSelections {
  #file: RecordFile<typeof entriesSchema>
  #changed: () => void
  #turns = new KeyedSerialQueue()
  /** With what is not written yet. */
  #entries: SetupSourceEntry[] | null = null
  #isWritten = true

  constructor(workspace: string, changed: () => void) {
    const path = join(workspace, productFolder, 'setup-sources', 'selections.json')
    // A damaged list must not make every start fail: the user chooses again.
    this.#file = new RecordFile(path, entriesSchema, { setAside: () => keepDamagedFile(path) })
    this.#changed = changed
  }

  async read(): Promise<readonly SetupSourceEntry[]> {
    this.#entries ??= (await this.#file.read()) ?? []
    return this.#entries
  }

  async find(id: string) {
    return (await this.read()).find((entry) => entry.id === id)
  }

  /** With `isWritten` false, what changes is only written by the next change or `save`. */
  change(
    change: (entries: readonly SetupSourceEntry[]) => readonly SetupSourceEntry[],
    { isWritten = true } = {},
  ) {
    return this.#turns.run('change', async () => {
      const before = await this.read()
      const entries = [...change(before)]
      assertRoom(entries, before)
      const isSame = entries.length === before.length && entries.every((e, i) => e === before[i])
      if (isSame && (this.#isWritten || !isWritten)) return entries
      if (isWritten) await this.#file.write(entries)
      this.#isWritten = isWritten
      this.#entries = entries
      if (!isSame) this.#changed()
      return entries
    })
  }

  save() {
    return this.change((entries) => entries)
  }

  /** Changes one source, unless the user has removed it; answers it as it is then. */
  async patch(
    id: string,
    change: (entry: SetupSourceEntry) => Partial<SetupSourceEntry>,
    options?: { isWritten: boolean },
  ) {
    const entries = await this.change(
      (stored) =>
        stored.map((entry) => {
          if (entry.id !== id || entry.status === 'excluded') return entry
          const changed = { ...entry, ...change(entry) }
          return isSame(changed, entry) ? entry : changed
        }),
      options,
    )
    return entries.find((entry) => entry.id === id && entry.status !== 'excluded')
  }
}

/** More of them could not be listed, and so never be removed again. */
function assertRoom(entries: readonly SetupSourceEntry[], before: readonly SetupSourceEntry[]) {
  const count = (all: typeof entries) => all.filter(({ status }) => status !== 'excluded').length
  if (entries.length === before.length || count(entries) <= mostSetupSources) return
  const message = `Choose at most ${mostSetupSources} sources. A whole folder counts as one.`
  throw new ProductError('validation-failed', message)
}

function isSame(changed: SetupSourceEntry, entry: SetupSourceEntry) {
  const { items: _, ...others } = changed
  const { items, ...othersBefore } = entry
  // The items are thousands, and each change makes a new list.
  return changed.items === items && isSameJson(others, othersBefore)
}
