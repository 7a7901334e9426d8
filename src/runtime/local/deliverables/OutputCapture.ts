import { lstat } from 'node:fs/promises'
import { basename, isAbsolute, relative } from 'node:path'
import {
  deliverableMediaType,
  type FileDeliverableReference,
} from '../../../shared/records/deliverables.ts'
import type { LocalToolArguments, LocalToolName } from '../../../shared/records/localTools.ts'
import type { AuthorizedFolders } from '../files/AuthorizedFolders.ts'
import { revisionOf } from '../files/inspectItem.ts'
import { listFolder } from '../files/listFolder.ts'
import type { DeliverableRegistry } from './DeliverableRegistry.ts'

const mostOutputs = 50
const mostEntries = 500

/** Finds the documents that a call makes, by how they were before it. */
export class OutputCapture {
  #folders: AuthorizedFolders
  #isShown: boolean
  /** When each was last written; null for what wasn't there yet. */
  #before = new Map<string, string | null>()
  /** The folder of a command, when it is small enough to be looked through. */
  #watched: string | null = null

  private constructor(folders: AuthorizedFolders, isShown: boolean) {
    this.#folders = folders
    this.#isShown = isShown
  }

  /** Nothing for a call that makes no documents for the user. */
  static async begin(tool: LocalToolName, given: unknown, folders: AuthorizedFolders) {
    const capture = new OutputCapture(folders, tool === 'file_show')
    if (tool === 'command_execute') {
      const { presentation, outputPaths, cwd } = given as LocalToolArguments['command_execute']
      if (presentation === 'background') return null
      const folder = await folders.find(cwd)
      for (const path of outputPaths) await capture.#watch(path, basename(path), folder)
      const documents = await capture.#documentsIn(folder)
      if (documents) capture.#watched = folder
      for (const path of documents ?? []) await capture.#note(path)
      return capture
    }
    if (tool !== 'file_write' && tool !== 'file_patch' && tool !== 'file_show') return null
    const { path, presentation } = given as LocalToolArguments['file_write']
    if (presentation === 'background') return null
    // What is written into a folder for by-products is one, but what the user asks to see is not.
    const isMeant = tool === 'file_show' || isAbsolute(path)
    await capture.#watch(path, isMeant ? basename(path) : path)
    return capture
  }

  async #watch(path: string, name: string, from?: string) {
    if (!deliverableMediaType(name)) return
    const found = await this.#folders.find(path, from).catch(() => null)
    if (found) await this.#note(found)
  }

  async #note(path: string) {
    this.#before.set(path, await stampOf(path))
  }

  async #documentsIn(folder: string) {
    const options = { recursive: true, maximumDepth: 4, limit: mostEntries }
    const isHidden = (path: string) => this.#folders.places.isProductState(path)
    const list = await listFolder(folder, { ...options, isHidden }).catch(() => null)
    if (!list || list.truncated) return null
    const documents = list.entries
      .filter(({ type, path }) => type === 'file' && deliverableMediaType(relative(folder, path)))
      .map(({ path }) => path)
    return documents.length > mostOutputs ? null : documents
  }

  /** Everything that is new or was written since, as the user will see it. */
  async end(registry: Pick<DeliverableRegistry, 'register'>) {
    const found = this.#watched ? await this.#documentsIn(this.#watched) : []
    const paths = [...new Set([...this.#before.keys(), ...(found ?? [])])].slice(0, mostOutputs)
    const outputs: FileDeliverableReference[] = []
    for (const path of paths) {
      const before = this.#before.get(path) ?? null
      if (!this.#isShown && (await stampOf(path)) === before) continue
      const operation = this.#isShown ? 'shown' : before ? 'updated' : 'created'
      // A picture that can't be shown, for one, is no reason to fail what made it.
      const output = await this.#register(registry, path, operation).catch(() => null)
      if (output) outputs.push(output)
    }
    return outputs
  }

  async #register(
    registry: Pick<DeliverableRegistry, 'register'>,
    path: string,
    operation: FileDeliverableReference['operation'],
  ) {
    const revision = await revisionOf(path)
    return revision && registry.register(path, revision, operation)
  }
}

async function stampOf(path: string) {
  const status = await lstat(path).catch(() => null)
  return status && [status.ino, status.size, status.mtimeMs, status.ctimeMs].join()
}
