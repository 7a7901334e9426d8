import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { ifPresent } from '../../shared/errors/ifPresent.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { productFolder } from '../../shared/memory/workspaceLayout.ts'
import { RecordFile } from '../../shared/node/storage/RecordFile.ts'
import type { WriteCheck } from '../../shared/node/storage/writeCheck.ts'
import { type BriefingSnapshot, briefingSnapshotSchema } from '../../shared/records/briefing.ts'
import { isCalendarDate } from '../../shared/routines/calendarTargets.ts'

const dayMs = 86_400_000

/** Where everything of the briefing lies in a workspace. */
export function briefingFolder(workspace: string) {
  return join(workspace, productFolder, 'briefings', 'v1')
}

/** The saved briefing of each date, and the draft that stands in for it while one is being made. */
export class BriefingStore {
  #folder: string

  constructor(workspace: string) {
    this.#folder = briefingFolder(workspace)
  }

  read(localDate: string) {
    return this.#readAt(this.pathFor(localDate), localDate)
  }

  readDraft(localDate: string) {
    return this.#readAt(this.draftPathFor(localDate), localDate)
  }

  write(snapshot: BriefingSnapshot, guard?: WriteCheck) {
    return fileAt(this.pathFor(snapshot.localDate)).write(snapshot, guard)
  }

  writeDraft(snapshot: BriefingSnapshot, guard?: WriteCheck) {
    return fileAt(this.draftPathFor(snapshot.localDate)).write(snapshot, guard)
  }

  clearDraft(localDate: string, guard?: WriteCheck) {
    return fileAt(this.draftPathFor(localDate)).remove(guard)
  }

  /** Removes all that is older than the date, and what killed writes have left. */
  async pruneBefore(cutoff: string) {
    assertLocalDate(cutoff)
    const folders = [this.#folder, this.#staging]
    await Promise.all(folders.map((folder) => pruneFolder(folder, cutoff)))
  }

  pathFor(localDate: string) {
    assertLocalDate(localDate)
    return join(this.#folder, `${localDate}.json`)
  }

  draftPathFor(localDate: string) {
    assertLocalDate(localDate)
    return join(this.#staging, `${localDate}.json`)
  }

  get #staging() {
    return join(this.#folder, 'staging')
  }

  async #readAt(path: string, localDate: string) {
    const snapshot = await fileAt(path).read()
    // Somebody may have copied the file of another day.
    return snapshot?.localDate === localDate ? snapshot : null
  }
}

export function assertLocalDate(localDate: string) {
  if (isCalendarDate(localDate)) return
  throw new ProductError('validation-failed', 'Invalid briefing date')
}

/** A damaged briefing counts as missing: the next run writes it anew. */
function fileAt(path: string) {
  return new RecordFile(path, briefingSnapshotSchema, { setAside: async () => {} })
}

async function pruneFolder(folder: string, cutoff: string) {
  const abandonedBefore = Date.now() - dayMs
  const names = await ifPresent(readdir(folder))
  for (const name of names ?? []) {
    const [, date, rest] = /^(\d{4}-\d\d-\d\d)\.json(\.tmp-.*)?$/.exec(name) ?? []
    if (!date) continue
    const path = join(folder, name)
    const isOld = rest ? await isOlderThan(path, abandonedBefore) : date < cutoff
    if (isOld) await rm(path, { force: true })
  }
}

/** A write under way must not lose its file. */
export async function isOlderThan(path: string, time: number) {
  const file = await ifPresent(stat(path))
  return file !== undefined && file.mtimeMs < time
}
