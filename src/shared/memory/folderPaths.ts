/** The one form in which folders inside the workspace are compared. */
export function normalizeFolderPath(path: string) {
  // Nearly every path has this form already, and every document is compared with every folder.
  if (!/^\.?\/|\\|\/$/.test(path)) return path
  return path
    .replaceAll('\\', '/')
    .replace(/^\.\//, '')
    .replace(/^\/+|\/+$/g, '')
}

/** Whether the path is the folder or lies below it, whatever the letter case. */
export function isPathWithin(folder: string, path: string) {
  const outer = normalizeFolderPath(folder).toLowerCase()
  const inner = normalizeFolderPath(path).toLowerCase()
  return inner === outer || inner.startsWith(`${outer}/`)
}

/** As `isPathWithin`, but an empty folder holds nothing. */
export function isInsideFolder(folder: string, path: string) {
  return normalizeFolderPath(folder) !== '' && isPathWithin(folder, path)
}

/** Refused on every platform, because a workspace may be synced to Windows. */
export function isUnsafePathSegment(segment: string) {
  return (
    segment === '' ||
    /[<>:|?*"\0]|[. ]$/.test(segment) ||
    /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i.test(segment)
  )
}
