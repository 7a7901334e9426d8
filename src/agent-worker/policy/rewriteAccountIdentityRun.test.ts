/*
 * Checks that a fitting request is narrowed to a single planned lookup, and that a request which
 * misses one of the conditions comes back as the same object.
 */
import { expect, test } from 'vitest'
import type { RunRequest } from '../../shared/records/runRequests.ts'
import { rewriteAccountIdentityRun } from './rewriteAccountIdentityRun.ts'

const whoAmI = 'mcp__claude_ai_Microsoft_365__get_me'

/**
 * Meets all the conditions; the second tool is there to show that the rewrite drops it.
 */
const request: RunRequest = {
  runId: 'run',
  workspaceId: 'workspace',
  workspacePath: '/work',
  prompt: 'Whose account is this?',
  mode: 'account-identity',
  identityConnectorIds: ['microsoft-mail', 'microsoft-calendar'],
  allowedConnectorTools: [whoAmI, 'mcp__claude_ai_Microsoft_365__outlook_email_search'],
}

test('a Microsoft account is identified by one lookup', () => {
  expect(rewriteAccountIdentityRun(request)).toEqual({
    ...request,
    allowedConnectorTools: [whoAmI],
    connectorDiscoveryEnabled: true,
    connectorReadPlan: [{ toolName: whoAmI, input: {} }],
    prompt: expect.stringContaining(`Tool: ${whoAmI}\nArguments: {}\n`),
  })
})

// Each row changes one field and so fails one condition: the mode, an empty list, a foreign
// connector among the ids, or the lookup tool not being allowed.
test.each<Partial<RunRequest>>([
  { mode: 'interactive' },
  { identityConnectorIds: [] },
  { identityConnectorIds: ['microsoft-mail', 'google-calendar'] },
  { allowedConnectorTools: ['mcp__claude_ai_Microsoft_365__outlook_email_search'] },
])('other requests stay as they are: %o', (changes) => {
  const other = { ...request, ...changes }
  expect(rewriteAccountIdentityRun(other)).toBe(other)
})
