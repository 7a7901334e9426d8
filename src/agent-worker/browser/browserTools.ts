/** The tools with which the provider's extension works in the user's own browser. */
const prefix = 'mcp__claude-in-chrome__'

export function isBrowserTool(name: string) {
  return name.startsWith(prefix)
}

/** The name that the extension itself knows: `navigate`, `read_page`. */
export function shortToolName(name: string) {
  return isBrowserTool(name) ? name.slice(prefix.length) : name
}
