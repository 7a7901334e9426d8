/*
 * Turns the name of a tool into the connector, account, capability and access it stands for, or
 * into null when it belongs to no connector. The name is split into server and operation; provider
 * and server then pick the connector, and the operation's wording picks the access. The capability
 * comes last, because its patterns are kept apart by resource and access. The input matters for a
 * single Microsoft tool that reads several kinds of resource.
 */
import type { ConnectorOperation } from '../../shared/records/connectors.ts'
import { operationAccess } from '../../shared/runtime/operationAccess.ts'
import type { ClassifyTool } from '../policy/connectorPorts.ts'
import { claudeBrowserTools, codexBrowserTools } from './browserResearch.ts'
import { connectorAccountId, resourceOfConnector } from './connectorIds.ts'

type Access = ConnectorOperation['access']

/** Goes by names alone: what a tool says of itself, nobody vouches for. */
export const classifyTool: ClassifyTool = (providerId, toolName, input) => {
  const tool = splitToolName(toolName)
  const connectorId = tool && findConnector(providerId, tool, input)
  if (!connectorId) return null
  const { server, operation } = tool
  const access =
    connectorId === 'browser-research' ? browserAccess(operation) : operationAccess(operation)
  // Where connectorAccountId knows no account, the id is put together from provider and connector,
  // as in anthropic:acme-crm. The raw names keep their spelling, unlike the slug in connectorId.
  return {
    connectorId,
    accountId: connectorAccountId(connectorId, providerId) ?? `${providerId}:${connectorId}`,
    runtimeProviderId: providerId,
    capability: capabilityOf(connectorId, operation, access),
    access,
    rawServerId: server,
    rawOperationName: operation,
  }
}

interface Tool {
  server: string
  operation: string
}

/** `mcp__<server>__<operation>`, where the server's name may itself hold two underscores. */
function splitToolName(toolName: string): Tool | undefined {
  // Two tools of Claude's own have no server.
  if (toolName === 'Visualize' || toolName === 'ControlYourMac') {
    return { server: 'claude', operation: toolName }
  }
  // The first group is greedy, so the split falls at the last double underscore: mcp__a__b__c
  // gives server a__b and operation c.
  const [, server, operation] = /^mcp__([\w.-]+)__([\w.-]+)$/.exec(toolName) ?? []
  return server && operation ? { server, operation } : undefined
}

function findConnector(providerId: string, tool: Tool, input?: Record<string, unknown>) {
  const { server, operation } = tool
  // Whoever answers Tavrin's own tools judges them.
  if (server === 'tav') return undefined
  // A server that is not in the table yields undefined, and so null for the whole call.
  if (providerId === 'openai') return codexConnectors[server]
  if (providerId !== 'anthropic') return undefined
  if (server === 'claude-in-chrome') return 'browser-research'
  if (server === 'claude') return slugOf(operation)
  const [, source] = /^claude_ai_(.+)$/.exec(server) ?? []
  // The user's own servers may have any name, also that of a mailbox.
  if (!source) return server === 'visualize' ? server : `mcp-${slugOf(server)}`
  const connectorId = slugOf(source)
  // The slug has to equal the ids used elsewhere: claude_ai_Google_Calendar becomes
  // google-calendar, the key of its identity lookup.
  return connectorId === 'microsoft-365' ? partOfMicrosoft365(operation, input) : connectorId
}

const codexConnectors: Record<string, string> = {
  codex_gmail: 'gmail',
  codex_google_calendar: 'google-calendar',
  codex_google_drive: 'google-drive',
  codex_microsoft_outlook_email: 'microsoft-mail',
  codex_microsoft_outlook_calendar: 'microsoft-calendar',
  codex_browser: 'browser-research',
}

/** Claude reaches mail, meetings and files of Microsoft through a single server. */
function partOfMicrosoft365(operation: string, input?: Record<string, unknown>) {
  const name = compact(operation)
  if (name === 'readresource') {
    // In a list of tools, it stands for what it is mostly used for.
    const address = input ? String(input.uri ?? input.resourceUri ?? input.resource_uri) : 'mail://'
    const [, scheme] = /^\s*(mail|calendar):\/\//i.exec(address) ?? []
    return scheme ? `microsoft-${scheme.toLowerCase()}` : 'microsoft-365'
  }
  // Has to come before the mail pattern: chat_message_search also holds "message" and would pass
  // for mail.
  if (/teams|chat|sharepoint|onedrive/.test(name)) return 'microsoft-365'
  if (/calendar|event|meeting|availab/.test(name)) return 'microsoft-calendar'
  return /mail|message|draft|thread|label|folder|filter|vacation|getme/.test(name)
    ? 'microsoft-mail'
    : 'microsoft-365'
}

function browserAccess(operation: string): Access {
  // A browser tool missing from both lists, such as upload_image, counts as a mutation until it is
  // added.
  return [...claudeBrowserTools, ...codexBrowserTools].includes(operation) ? 'read' : 'mutation'
}

function capabilityOf(connectorId: string, operation: string, access: Access) {
  const resource = resourceOfConnector(connectorId)
  const name = compact(operation)
  if (resource && identityOperations.has(name)) return 'account.identity.read'
  // For send_reply_draft on gmail, the mutation patterns of mail are tried from the top, and the
  // first one already fits: email.send. Files have no mutation patterns, so sharing a file falls
  // through to external.write.
  const capabilities = resource && resourceCapabilities[resource]?.[access]
  const found = capabilities?.find(([pattern]) => pattern.test(name))
  return found?.[1] ?? (access === 'read' ? 'external.read' : 'external.write')
}

/**
 * Written the way compact leaves a name, so get_me is found as getme.
 */
const identityOperations = new Set(
  'getme getprofile getcurrentuser getuserinfo getaccountprofile whoami'.split(' '),
)

/** The first pattern that fits the name of an operation counts. */
const resourceCapabilities: Record<string, Record<Access, [RegExp, string][]>> = {
  mail: {
    read: [
      [/label/, 'email.metadata.read'],
      [/search|list/, 'email.search'],
      [/./, 'email.read'],
    ],
    mutation: [
      [/(send|submit|schedule).*draft|draft.*(send|submit|schedule)/, 'email.send'],
      [/(delete|trash|remove).*draft/, 'email.draft.delete'],
      [/(update|edit|set).*draft/, 'email.draft.update'],
      [/draft/, 'email.draft.create'],
      [/forward/, 'email.send'],
      [/reply/, 'email.reply'],
      [/send/, 'email.send'],
      [/./, 'email.modify'],
    ],
  },
  calendar: {
    read: [[/./, 'calendar.search']],
    mutation: [
      [/respond|rsvp|accept|decline/, 'calendar.rsvp'],
      [/create|add|insert|schedule|import/, 'calendar.create'],
      [/cancel/, 'calendar.cancel'],
      [/delete|remove/, 'calendar.delete'],
      [/./, 'calendar.update'],
    ],
  },
  files: { read: [[/./, 'files.read']], mutation: [] },
}

function slugOf(name: string) {
  // A name without any ASCII letter or digit becomes "connector".
  const words = name.toLowerCase().match(/[a-z0-9]+/g) ?? ['connector']
  return words.join('-').slice(0, 160)
}

/**
 * Drops separators too, so the patterns must be written without them: read_resource and
 * readResource both become readresource.
 */
function compact(name: string) {
  return name.toLowerCase().replace(/[^a-z0-9]/g, '')
}
