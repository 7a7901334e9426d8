import { isConnectorTool } from './isConnectorTool.ts'

const maximumDepth = 8
const maximumEntries = 200
const nameKeys = ['name', 'tool_name', 'toolName']
// The last character is no full stop: it would be the end of the sentence that names the tool.
const toolName = /mcp__[\w.-]+__[\w.-]*[\w-]/g

/** Each tool name that the input or the result of a tool search mentions, in the order found. */
export function extractToolSearchNames(value: unknown) {
  const names = new Set<string>()
  collectNames(value, names, 0)
  return [...names]
}

function collectNames(value: unknown, names: Set<string>, depth: number) {
  if (depth > maximumDepth || names.size >= maximumEntries) return
  if (typeof value === 'string') {
    for (const [name] of value.matchAll(toolName)) names.add(name)
    if (value === 'Visualize') names.add(value)
  } else if (Array.isArray(value)) {
    for (const entry of value.slice(0, maximumEntries)) collectNames(entry, names, depth + 1)
  } else if (typeof value === 'object' && value !== null) {
    for (const [key, entry] of Object.entries(value).slice(0, maximumEntries)) {
      if (nameKeys.includes(key) && typeof entry === 'string' && isConnectorTool(entry)) {
        names.add(entry)
      }
      collectNames(entry, names, depth + 1)
    }
  }
}
