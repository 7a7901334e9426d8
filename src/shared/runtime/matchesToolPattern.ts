/** A pattern is a tool's name, or the beginning of names with a `*`. */
export function matchesToolPattern(pattern: string, toolName: string) {
  return (
    pattern === toolName || (pattern.endsWith('*') && toolName.startsWith(pattern.slice(0, -1)))
  )
}
