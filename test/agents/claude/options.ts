/** What the agent's command line says about the session. */
export function readOptions(given: string[]) {
  const value = (name: string) =>
    given.find((argument) => argument.startsWith(`--${name}=`))?.slice(name.length + 3)
  const allowed = value('allowedTools')?.split(',') ?? []
  const schema = value('json-schema')
  return {
    allowed,
    resume: value('resume'),
    model: value('model'),
    effort: value('effort') ?? null,
    schema: schema ? (JSON.parse(schema) as Record<string, unknown>) : null,
    maxTurns: Number(value('max-turns') ?? Number.POSITIVE_INFINITY),
    readsProject: /project|local/.test(value('setting-sources') ?? ''),
    isSaved: !given.includes('--no-session-persistence'),
    isStreamed: given.includes('--include-partial-messages'),
    searchesTools: process.env.ENABLE_TOOL_SEARCH === 'true',
    /** Whether a call may be made that no hook has an opinion of. */
    permits: (tool: string) =>
      value('permission-mode') === 'bypassPermissions' ||
      allowed.some(
        (name) => name === tool || (name.endsWith('*') && tool.startsWith(name.slice(0, -1))),
      ),
  }
}
