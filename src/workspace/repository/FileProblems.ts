import { isPathWithin } from '../../shared/memory/folderPaths.ts'

/** What keeps files of the memory folder from being shown. Only the user can mend it. */
export class FileProblems {
  /** Files and folders that could not be read. */
  readonly unreadable = new Set<string>()
  /**
   * By the key that they share: files whose names differ in letter case alone. On most computers they
   * would be one file, so only the first of them is a document.
   */
  readonly nameClashes = new Map<string, string[]>()

  isUnread(path: string) {
    return [...this.unreadable].some((unread) => isPathWithin(unread, path))
  }
}
