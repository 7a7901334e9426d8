/*
 * Gives canned or simple answers for the agent's built-in tools, looked up by name. Only Read
 * touches the disk, and a path it can't read rejects the call; ToolSearch looks through the source
 * tools of the world.
 */
import { readFile } from 'node:fs/promises'
import { claudeSourceTools } from '../sources/claudeSources.ts'
import type { Input } from '../sources/SourceTool.ts'
import type { World } from '../World.ts'

type NativeTool = (input: Input, world: World) => unknown

/** The agent's own tools that Tavrin lets it use. */
export const nativeTools: Record<string, NativeTool> = {
  ToolSearch({ query = '' }, world) {
    const known = [...claudeSourceTools(world).keys()]
    const [, selected] = /^select:(.*)$/.exec(query) ?? []
    const words = query.toLowerCase().split(/\W+/)
    // select:a,b asks for exact names, capitals included; otherwise one word inside a name is
    // enough. Empty words are skipped, as they would match every tool.
    const matches = known.filter((tool) =>
      selected
        ? selected.split(',').some((name: string) => name.trim() === tool)
        : words.some((word: string) => word && tool.toLowerCase().includes(word)),
    )
    return { matches, query, total_deferred_tools: known.length }
  },
  async Read({ file_path }) {
    const content = await readFile(file_path, 'utf8')
    return { type: 'text', file: { filePath: file_path, content } }
  },
  Skill: ({ skill }) => ({ success: true, commandName: skill }),
  WebFetch: ({ url }) => ({ url, code: 200, result: 'An ordinary page.' }),
  WebSearch: ({ query }) => ({ query, results: [] }),
  StructuredOutput: () => 'Structured output provided successfully',
}
