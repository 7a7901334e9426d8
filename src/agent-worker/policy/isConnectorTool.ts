const connectorTool = /^mcp__(?!tav__)[\w.-]+__(?:[\w.-]+|\*)$/

/** A tool of an outside source, or the pattern of all tools of one. */
export function isConnectorTool(name: string) {
  return connectorTool.test(name) || name === 'Visualize' || name === 'ControlYourMac'
}
