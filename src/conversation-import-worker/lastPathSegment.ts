/** The last name in a path of any system; empty when there is none. */
export function lastPathSegment(path: string) {
  return (
    path
      .split(/[\\/]/)
      .findLast((name) => name.trim())
      ?.trim() ?? ''
  )
}
