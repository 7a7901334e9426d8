/*
 * Asks the Claude program for its connectors and reads them from the lines it prints. The program
 * must be healthy, or the answer is null and no command runs. Each line that matches becomes one
 * entry, or two for Microsoft 365, and the browser entry is added at the end. When the command
 * fails its output is ignored, and isWhole tells the caller that the list is incomplete.
 */
import { mkdir } from 'node:fs/promises'
import type { ConnectionState } from '../../shared/records/externalAccounts.ts'
import type { ClaudeProgram } from '../claude/ClaudeProgram.ts'
import { claudeWebHost } from '../providerHosts.ts'
import { runAgentCommand } from '../runAgentCommand.ts'
import { claudeBrowserToolNames } from './browserResearch.ts'
import type { ConnectorListing, FoundConnector } from './ConnectorCatalog.ts'
import { classifyTool } from './classifyTool.ts'
import { connectorDisplayName } from './connectorIds.ts'

interface Needs {
  program: Pick<ClaudeProgram, 'inspect'>
  /** Outside of any workspace: the command starts the tool servers that its folder names. */
  folder: string
}

const limits = { timeoutMs: 15_000, maximumBytes: 524_288 }

/** The connectors that the user has set up with Claude, and the browser. */
export async function listClaudeConnectors({
  program,
  folder,
}: Needs): Promise<ConnectorListing | null> {
  const { executablePath, status } = (await program.inspect()).health
  if (!executablePath || status !== 'healthy') return null
  // The command runs in this folder, so it has to exist first; with recursive, one that is already
  // there is no error.
  await mkdir(folder, { recursive: true })
  const { stdout, failure } = await runAgentCommand(executablePath, ['mcp', 'list'], {
    ...limits,
    folder,
  })
  return {
    connectors: failure ? [browser] : [...readConnectors(stdout), browser],
    isWhole: !failure,
  }
}

const browser: FoundConnector = {
  connectorId: 'browser-research',
  displayName: connectorDisplayName('browser-research'),
  sourceDisplayName: 'Claude in Chrome',
  connectionState: 'unknown',
  detail: 'Connection is verified when used in a conversation.',
  toolNames: claudeBrowserToolNames,
}

/**
 * The name ends at a colon followed by a space, one word and a dash. After the host, 'Acme CRM:
 * (address) - ✗ Failed to connect' gives the name 'Acme CRM' and the state '✗ Failed to connect'.
 */
const connectorLine = new RegExp(
  `^\\s*${claudeWebHost.replace('.', '\\.')}\\s+(.+?):\\s+\\S+\\s+-\\s+(.+?)\\s*$`,
  'gim',
)

function readConnectors(output: string) {
  // Keyed by connector, so of two lines for the same one the later wins.
  const found = new Map<string, FoundConnector>()
  for (const [, name = '', state = ''] of output.matchAll(connectorLine)) {
    const server = `claude_ai_${name.replace(/[^a-z\d]+/gi, '_').replace(/^_|_$/g, '')}`
    // The tool name is made up for the question: 'Acme CRM' is asked as
    // mcp__claude_ai_Acme_CRM__list, and only the connector of the answer is used.
    const connectorId = classifyTool('anthropic', `mcp__${server}__list`)?.connectorId
    if (!connectorId) continue
    const connectionState = readState(state)
    const connector = {
      sourceDisplayName: 'Claude connectors',
      connectionState,
      detail: details[connectionState],
      toolPattern: `mcp__${server}__*`,
      // Runs see it only when they look for it, but every mailbox has it.
      ...(connectorId === 'gmail' && { toolNames: [`mcp__${server}__create_draft`] }),
    }
    // Mail and meetings of Microsoft come through one connector, and have their own switches.
    const ids =
      connectorId === 'microsoft-365' ? ['microsoft-mail', 'microsoft-calendar'] : [connectorId]
    for (const id of ids) {
      // Two entries from one line would bear the same name, so each takes that of its own id
      // instead.
      const displayName = ids.length > 1 ? connectorDisplayName(id) : name.slice(0, 120)
      found.set(id, { ...connector, connectorId: id, displayName })
    }
  }
  return [...found.values()]
}

function readState(text: string): Exclude<ConnectionState, 'unknown'> {
  // The order matters: 'not connected' also contains 'connected', so the failures are tested
  // before it. Words that fit no test count as unavailable.
  if (/auth|log-?\s?in|sign[ -]?in/i.test(text)) return 'authentication-required'
  if (/not connected|failed|unavailable|error/i.test(text)) return 'unavailable'
  return /connected/i.test(text) ? 'connected' : 'unavailable'
}

const details = {
  connected: 'Connected in Claude.',
  'authentication-required': 'Authentication required in Claude.',
  unavailable: 'Unavailable in Claude.',
}
