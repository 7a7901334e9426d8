import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { isFolderAround } from '../../../shared/node/folderAround.ts'
import { isPathInside } from '../../../shared/node/storage/isPathInside.ts'
import type { ProtectedPlaces } from './ProtectedPlaces.ts'

/** The folders in which one call may work, and the way to every path that the model names. */
export class AuthorizedFolders {
  readonly places: ProtectedPlaces
  /** Real paths; that of the workspace comes first. */
  #roots: string[]
  /** Those that are open only because the user has attached a file from there. */
  #aroundFiles: string[]

  private constructor(roots: string[], aroundFiles: string[], places: ProtectedPlaces) {
    this.#roots = [...new Set([...roots, ...aroundFiles])]
    this.#aroundFiles = aroundFiles.filter((folder) => !roots.includes(folder))
    this.places = places
  }

  /** Other folders that are gone, such as those of a removed drive, are left out. */
  static async open(workspace: string, others: readonly string[], places: ProtectedPlaces) {
    const [root, ...found] = await Promise.all(
      [workspace, ...others].map((folder) => realpath(folder).catch(() => null)),
    )
    if (!root) throw new ProductError('policy-blocked', 'No authorized local folder is available')
    const present = (isAroundFile: boolean) =>
      found.filter(
        (folder, index) => folder !== null && isFolderAround(others[index]!) === isAroundFile,
      ) as string[]
    return new AuthorizedFolders([root, ...present(false)], present(true), places)
  }

  /** The real path of what is to be read, or of a place where nothing is yet. */
  async find(path: string, from = this.#workspace) {
    const { found } = await this.#locate(resolve(from, path))
    return found
  }

  async findToChange(path: string) {
    const { found, isLink } = await this.#locate(resolve(this.#workspace, path))
    if (isLink) {
      const message = 'Symbolic links cannot be changed through local file tools'
      throw new ProductError('invalid-path', message)
    }
    if (this.#roots.includes(found)) {
      const message = 'An authorized root folder cannot itself be changed or deleted'
      throw new ProductError('policy-blocked', message)
    }
    this.places.assertMayChange(found)
    this.#assertNotHidden(found)
    return found
  }

  /** What the model is told in place of the whole path. */
  labelOf(path: string) {
    const index = this.#roots.findIndex((root) => isPathInside(root, path))
    if (index < 0) return basename(path)
    const root = this.#roots[index]!
    const way = relative(root, path).split(sep).join('/') || '.'
    return index === 0 ? way : `${basename(root)}/${way}`
  }

  /** An attached letter must not open the settings that lie beside it, as in the home folder. */
  #assertNotHidden(path: string) {
    const holds = (root: string) => isPathInside(root, path)
    const root = this.#aroundFiles.find(holds)
    const isOpenOtherwise = this.#roots.some(
      (other) => !this.#aroundFiles.includes(other) && holds(other),
    )
    if (!root || isOpenOtherwise) return
    if (
      !relative(root, path)
        .split(sep)
        .some((name) => name.startsWith('.'))
    )
      return
    const message =
      'Hidden files beside an attached file cannot be changed. Attach the folder for that.'
    throw new ProductError('policy-blocked', message)
  }

  get #workspace() {
    return this.#roots[0]!
  }

  async #locate(path: string) {
    const { found, isLink } = await realPlace(path)
    if (!this.#roots.some((root) => isPathInside(root, found))) {
      throw new ProductError('invalid-path', 'The path is outside authorized folders')
    }
    this.places.assertMayEnter(found)
    return { found, isLink }
  }
}

/** Follows every link, also on the way to something that doesn't exist yet. */
async function realPlace(path: string): Promise<{ found: string; isLink: boolean }> {
  const entry = await lstat(path).catch(() => null)
  if (!entry && path !== dirname(path)) {
    const folder = await realPlace(dirname(path))
    return { found: join(folder.found, basename(path)), isLink: false }
  }
  const found = await realpath(path).catch((cause) => {
    // Writing through it would make its target, wherever that lies.
    const message = 'This symbolic link leads nowhere'
    throw new ProductError('invalid-path', message, {}, { cause })
  })
  return { found, isLink: entry?.isSymbolicLink() === true }
}
