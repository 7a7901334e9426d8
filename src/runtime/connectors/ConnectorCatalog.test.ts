/*
 * Tests the catalog alone, with a temporary folder for its file and providers that are plain
 * functions. One test follows the waiting for a provider through two reads; the other checks the
 * names given to tool servers that were only seen in use.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { ConnectorCatalog, type FoundConnector } from './ConnectorCatalog.ts'

const browser: FoundConnector = {
  connectorId: 'browser-research',
  displayName: 'Browser research',
  sourceDisplayName: 'Claude in Chrome',
  connectionState: 'unknown',
  detail: 'Connection is verified when used in a conversation.',
}

test('nobody waits again and again for an AI that hangs when it is asked what is connected', async () => {
  let asked = 0
  const catalog = new ConnectorCatalog({
    folder: await makeTestFolder(),
    providers: {
      anthropic: async () => {
        // The first answer comes, though without the connectors; the second never does.
        if (++asked > 1) await new Promise(() => {})
        // Because the listing isn't whole, the provider stays unlisted and is asked again at the
        // next read. It also counts as silent, which limits that wait to three seconds.
        return { connectors: [browser], isWhole: false }
      },
    },
    changed() {},
  })
  const read = async () => (await catalog.read()).map(({ connectorId }) => connectorId)
  expect(await read()).toEqual(['browser-research'])

  // An answer holds for 30 seconds. Moving the clock on by 60 makes the second read ask again
  // instead of reusing the first answer.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 60_000)
  onTestFinished(() => clock.mockRestore())
  expect(await read()).toEqual(['browser-research'])
  expect(asked).toBe(2)
})

test('a tool server of the user’s own is called so once, whatever its name says', async () => {
  const catalog = new ConnectorCatalog({
    folder: await makeTestFolder(),
    providers: {},
    changed() {},
  })
  // Both the prefix `mcp-` and the plain name must end in a single mention of the server.
  const tools = ['mcp__gmail__search', 'mcp__mcp-atlassian__search']
  await catalog.observeTools('anthropic', tools, new Date().toISOString())
  const routes = await catalog.read({ localOnly: true })
  expect(routes.map(({ displayName }) => displayName)).toEqual([
    'Gmail (MCP server)',
    'Atlassian (MCP server)',
  ])
})
