/*
 * Checks how the connectors that a test agent prints become a listing, and what is left of it when
 * the command fails or the user is signed out.
 */
import { expect, test } from 'vitest'
import { startAgents } from '../../../test/agents/startAgents.ts'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { ClaudeProgram } from '../claude/ClaudeProgram.ts'
import { listClaudeConnectors } from './listClaudeConnectors.ts'

test('each connector that Claude lists is there with its state, and Microsoft’s counts twice', async () => {
  const agents = await startAgents({
    claude: {
      connectors: {
        'Microsoft 365': '! Needs authentication',
        'Acme CRM': '✗ Failed to connect',
      },
    },
  })
  const folder = await makeTestFolder()
  const list = () =>
    listClaudeConnectors({ program: new ClaudeProgram(() => agents.claude), folder })
  const states = (await list())?.connectors.map((connector) => [
    connector.connectorId,
    connector.connectionState,
    connector.toolPattern,
  ])
  // One Microsoft 365 line gives two entries that share a state and a tool pattern. The browser
  // comes last and has no pattern.
  expect(states).toEqual([
    ['gmail', 'connected', 'mcp__claude_ai_Gmail__*'],
    ['google-calendar', 'connected', 'mcp__claude_ai_Google_Calendar__*'],
    ['microsoft-mail', 'authentication-required', 'mcp__claude_ai_Microsoft_365__*'],
    ['microsoft-calendar', 'authentication-required', 'mcp__claude_ai_Microsoft_365__*'],
    ['acme-crm', 'unavailable', 'mcp__claude_ai_Acme_CRM__*'],
    ['browser-research', 'unknown', undefined],
  ])
  expect(agents.starts().at(-1)).toMatchObject({ folder })

  // The browser doesn't depend on what the agent says of its connectors.
  agents.order('mcp list', { exit: 1 })
  // An array in toMatchObject must also agree in length, so the browser has to be the only entry
  // left.
  expect(await list()).toMatchObject({
    connectors: [{ connectorId: 'browser-research' }],
    isWhole: false,
  })

  agents.signOut('claude')
  // Signed out gives null, not a list with only the browser: a caller can tell that nothing was
  // asked from a listing that failed.
  expect(await list()).toBeNull()
})
