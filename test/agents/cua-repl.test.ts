/*
 * Installs the browser plugin into a temporary home, starts it with the command from its own
 * record and sends it scripts as JSON-RPC lines. The scripts build on each other: the tab opened
 * first is used by those after it.
 */
import { spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, test } from 'vitest'
import { stop } from '../support/runBundled.ts'
import { startAgents } from './startAgents.ts'

test('the browser plugin runs scripts over its pages', async () => {
  const agents = await startAgents()
  const home = join(agents.folder, 'home')
  agents.installBrowserPlugin(home)
  const record = 'plugins/cache/openai-bundled/unified-computer-use/1.0.0/.mcp.json'
  const { command, args } = JSON.parse(await readFile(join(home, record), 'utf8')).mcpServers
    .cua_repl
  const child = spawn(command, args, { stdio: ['pipe', 'pipe', 'inherit'] })
  const answers = createInterface({ input: child.stdout })[Symbol.asyncIterator]()
  // All requests share the id 1. That works because each call is awaited and simply takes the next
  // line as its answer.
  const call = async (code: string) => {
    const params = { name: 'js', arguments: { code } }
    child.stdin.write(
      `${JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params })}\n`,
    )
    const { result } = JSON.parse((await answers.next()).value)
    return result.content.map(({ text }: { text: string }) => text).join('\n')
  }

  expect(await call('await cua.getState()')).toContain('"family":"chrome"')
  const opened = `const tab = await cua.createBrowserTab('chrome', 'https://news.example/', 'x')`
  // The s flag lets the pattern span line breaks, since call joins the written texts with them.
  expect(await call(`${opened}; nodeRepl.write(tab.id)`)).toMatch(/Oak prices.*tab-2/s)
  // Later scripts know the tab.
  expect(await call('await tab.click(0); await tab.getAXState()')).toContain('[1] button Send')
  await call(`await tab.setValue(0, 'Hello'); await tab.click(1)`)
  expect(agents.world.read('outbox')).toMatchObject([{ by: 'browser', text: 'Hello' }])
  // A failed script is answered with its error as content, so call returns it like any other text.
  expect(await call('await tab.click(9)')).toContain('Element 9 not found')
  await stop(child)
})
