import { lstat, readdir, realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { memoryRoot, productFolder } from '../../../shared/memory/workspaceLayout.ts'
import { isPathInside } from '../../../shared/node/storage/isPathInside.ts'

interface Folders {
  workspace: string
  /** The application's own data. */
  data: string
  home: string
}

/** What the agents obey, or start by themselves. */
const agentFiles = new Set([
  '.claude',
  '.claude.json',
  'claude.md',
  'claude.local.md',
  '.mcp.json',
  '.codex',
  '.agents',
  // They ask Git how their folder stands, and Git then starts what its settings name.
  '.git',
])

/** What no tool for files may touch, whatever the user has authorized. Takes real paths. */
export class ProtectedPlaces {
  #folders: Folders

  constructor(folders: Folders) {
    this.#folders = folders
  }

  static async open({ workspace, data, home }: Folders) {
    const real = (folder: string) => realpath(folder).catch(() => resolve(folder))
    return new ProtectedPlaces({
      workspace: await real(workspace),
      data: await real(data),
      home: await real(home),
    })
  }

  /** The state of any workspace, and of the application: keys, limits and records. */
  isProductState(path: string) {
    const { workspace, data } = this.#folders
    if (segmentsOf(path).includes(productFolder)) return true
    // In a trial, the workspace may lie among the data of the application.
    const isOpenWorkspace = isPathInside(data, workspace) && isPathInside(workspace, path)
    return isWithin(data, path) && !isOpenWorkspace
  }

  assertMayEnter(path: string) {
    if (this.isProductState(path)) {
      refuse('Product state is not available through general local tools')
    }
  }

  assertMayChange(path: string) {
    this.assertMayEnter(path)
    if (this.#rulesRuns(path)) {
      refuse('The instructions and settings of AI agents cannot be changed through local tools')
    }
    // Tasks, finished meetings and instructions are such documents too, and have rules of their own.
    const memory = join(this.#folders.workspace, memoryRoot)
    if (/\.md$/i.test(path) && isWithin(memory, path)) {
      refuse('Documents of the memory are changed with the memory and task tools')
    }
  }

  /** For a whole folder, which may come to lie elsewhere. */
  async assertMayMove(path: string, destination = path) {
    this.assertMayChange(destination)
    if (!(await lstat(path)).isDirectory()) return
    for (const entry of await readdir(path, { withFileTypes: true })) {
      const inside = join(path, entry.name)
      const place = join(destination, entry.name)
      if (entry.isDirectory()) await this.assertMayMove(inside, place)
      else this.assertMayChange(place)
    }
  }

  /** Agents read such files in the workspace, in each folder above it, and in the user's own. */
  #rulesRuns(path: string) {
    const { workspace, home } = this.#folders
    for (let item = path; item !== dirname(item); item = dirname(item)) {
      if (!agentFiles.has(keyOf(basename(item)))) continue
      const folder = dirname(item)
      if (isWithin(folder, workspace) || keyOf(folder) === keyOf(home)) return true
    }
    return false
  }
}

function refuse(message: string): never {
  throw new ProductError('policy-blocked', message)
}

function isWithin(folder: string, path: string) {
  return isPathInside(keyOf(folder), keyOf(path))
}

function segmentsOf(path: string) {
  return keyOf(path).split(sep)
}

/** As systems compare names that ignore case: a workspace may be synced to one of them. */
function keyOf(name: string) {
  return name.normalize('NFC').toUpperCase().toLowerCase()
}
