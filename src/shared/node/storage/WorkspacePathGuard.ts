import { access, lstat, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { ProductError } from '../../errors/ProductError.ts'
import { isUnsafePathSegment } from '../../memory/folderPaths.ts'

interface Options {
  /** Lets the path lead into the system's own folder. */
  allowTav?: boolean
  /**
   * For files that other programs made: they give names that we don't, such as "What now?.md",
   * because Windows refuses them.
   */
  allowForeignNames?: boolean
}

/** Turns relative paths from the model, the window and saved records into paths of the workspace. */
export class WorkspacePathGuard {
  #root: string
  #realRoot: string | undefined

  constructor(root: string) {
    this.#root = resolve(root)
  }

  async getRootRealPath() {
    this.#realRoot ??= await realpath(this.#root)
    return this.#realRoot
  }

  /** The real path when the target exists, else the path at which it may be created. */
  async resolve(path: string, { allowTav = false, allowForeignNames = false }: Options = {}) {
    if (isAbsolute(path)) refuse('Absolute paths are not allowed')
    const segments = path.replaceAll('\\', '/').split('/')
    const isRefused = allowForeignNames ? isImpossibleHere : isUnsafePathSegment
    if (segments.some(isRefused)) refuse('The path contains an invalid segment')
    if (!allowTav && segments[0]?.toLowerCase() === '.tav') {
      refuse('Product state cannot be mutated directly')
    }

    const root = await this.getRootRealPath()
    const target = join(root, ...segments)
    if (!isInside(root, target)) refuse('The path escapes the workspace')
    const existing = await realpath(target).catch(() => undefined)
    if (existing) {
      if (!isInside(root, existing)) refuse('A symlink escapes the workspace')
      return existing
    }
    const folder = await nearestRealPath(target)
    if (!isInside(root, folder)) {
      // No link is to blame when the workspace itself is gone, for instance with its drive.
      await access(root)
      refuse('A symlink escapes the workspace')
    }
    return target
  }
}

function refuse(message: string): never {
  throw new ProductError('invalid-path', message)
}

function isImpossibleHere(segment: string) {
  return process.platform === 'win32'
    ? isUnsafePathSegment(segment)
    : ['', '.', '..'].includes(segment) || segment.includes('\0')
}

/** Stricter than `isPathInside`: it also refuses names that begin with two points. */
function isInside(root: string, path: string) {
  const way = relative(root, path)
  return !way.startsWith('..') && !isAbsolute(way)
}

/** Of what there is on the way to a path that is missing itself. */
async function nearestRealPath(missing: string): Promise<string> {
  // Writing through a link whose target is missing would create that target, wherever it lies.
  const isDanglingLink = await lstat(missing).then(
    (entry) => entry.isSymbolicLink(),
    () => false,
  )
  if (isDanglingLink) refuse('A symlink escapes the workspace')
  const outer = dirname(missing)
  // Not even the drive is there.
  if (outer === missing) return missing
  return (await realpath(outer).catch(() => undefined)) ?? nearestRealPath(outer)
}
