/*
 * Gathers the tools of connected ChatGPT apps that the app server reports as usable for a thread.
 * It asks for the installed apps first, then reads the paged server list, and `readTool` turns
 * each listed tool into an `AppTool` or drops it. The result is keyed by the name the model sees,
 * while each entry keeps the server and native name beside it. An app found under two accounts is
 * left out whole.
 */
import * as z from 'zod'
import { ProductError } from '../../../shared/errors/ProductError.ts'
import { cutText } from '../../../shared/memory/cutText.ts'
import type { SourceToolDefinition } from '../../tools/sourcePorts.ts'
import { askAppServer } from '../appServerMessages.ts'
import type { JsonRpcStdioClient } from '../JsonRpcStdioClient.ts'

/** The apps of ChatGPT that Tavrin knows, by the first part of their tools' names. */
export const sourceServers: Record<string, string> = {
  gmail: 'gmail',
  google_calendar: 'google-calendar',
  microsoft_outlook_email: 'microsoft-mail',
  microsoft_outlook_calendar: 'microsoft-calendar',
  google_drive: 'google-drive',
}

/** A tool of an app, as one connected account offers it. */
export interface AppTool {
  definition: SourceToolDefinition
  server: string
  /**
   * The full dotted name, such as `gmail.search`, where `operation` holds only `search`.
   */
  nativeName: string
  operation: string
  appId: string
  /** Stands for the account. */
  linkId: string
}

/**
 * A malformed input schema or annotation falls back to an empty value and the tool stays. Without
 * both ids in `_meta` the tool is dropped, since neither its app nor its account would be known.
 */
const toolSchema = z.object({
  name: z.string(),
  title: z.string().nullish(),
  description: z.string().nullish(),
  inputSchema: z.record(z.string(), z.unknown()).catch({}),
  annotations: z.object({ readOnlyHint: z.boolean().nullish() }).nullish().catch(null),
  _meta: z.object({ connector_id: z.string(), link_id: z.string() }),
})

const mostPages = 21

/** All tools of the apps that can be used now, by the names under which models call them. */
export async function listAppTools(client: JsonRpcStdioClient, threadId: string) {
  const { apps } = await askAppServer(client, 'app/installed', { threadId })
  const usable = new Set(
    apps.flatMap(({ id, enabled, callable }) => (enabled && callable ? id : [])),
  )
  const tools = new Map<string, AppTool>()
  /** Connected to several accounts. Nobody could say which of them a call means. */
  const ambiguous = new Set<string>()
  for (const { name: server, tools: listed } of await readPages(client, threadId)) {
    for (const tool of Object.values(listed)) {
      const found = readTool(server, tool)
      if (!found || !usable.has(found.appId)) continue
      const known = tools.get(found.definition.name)
      // The same tool name under a second link marks the whole app, not just this tool. The entry
      // is still overwritten below, which does no harm because the final filter removes every tool
      // of that app.
      if (known && known.linkId !== found.linkId) ambiguous.add(found.appId)
      tools.set(found.definition.name, found)
    }
  }
  // Filtered only after the loop, because a second account may turn up when other tools of the app
  // are already stored.
  return new Map([...tools].filter(([, { appId }]) => !ambiguous.has(appId)))
}

async function readPages(client: JsonRpcStdioClient, threadId: string) {
  const servers = []
  const cursors = new Set<string | null>([null])
  // A set's iterator also visits entries added during the loop, so adding the next cursor is what
  // requests the next page. The first cursor is null.
  for (const cursor of cursors) {
    const page = { threadId, limit: 100, cursor }
    const { data, nextCursor } = await askAppServer(client, 'mcpServerStatus/list', page)
    servers.push(...data)
    if (!nextCursor) return servers
    // A repeated cursor would go round in circles. The set holds one cursor for each page asked
    // for, so if page 21 still names another, loading fails rather than returning a partial list.
    if (cursors.has(nextCursor) || cursors.size >= mostPages) break
    cursors.add(nextCursor)
  }
  const message = 'The source catalog did not finish loading. Refresh connections.'
  throw new ProductError('validation-failed', message)
}

/**
 * Gives undefined for a tool of the wrong shape, of an app not in `sourceServers`, or without a
 * dot in its name. A tool counts as read-only just when its hint is exactly true, so a missing
 * hint makes it a writing tool.
 */
function readTool(server: string, listed: unknown): AppTool | undefined {
  const { data: tool } = toolSchema.safeParse(listed)
  const [app = '', operation] = tool?.name.split('.') ?? []
  const connectorId = Object.hasOwn(sourceServers, app) && sourceServers[app]
  if (!tool || !connectorId || !operation) return
  const { name: nativeName, description, title, inputSchema, annotations, _meta } = tool
  return {
    definition: {
      name: `mcp__codex_${app}__${operation}`,
      description: cutText(description || title || operation, 6000),
      inputSchema,
      connectorId,
      runtimeProviderId: 'openai',
      readOnly: annotations?.readOnlyHint === true,
    },
    server,
    nativeName,
    operation,
    appId: _meta.connector_id,
    linkId: _meta.link_id,
  }
}
