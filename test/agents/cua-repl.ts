/*
 * Answers JSON-RPC lines one after another; a script sent to the js tool gets cua and nodeRepl,
 * and what it writes becomes the content of the answer. All scripts share one buffer and one
 * runner, which works because the loop finishes a request before it reads the next.
 */
import { createInterface } from 'node:readline'
import { Pages } from './browser/Pages.ts'
import { ScriptRunner } from './browser/ScriptRunner.ts'
import { Start } from './Start.ts'

/** Stands for the browser plugin of ChatGPT: runs the scripts that it is sent, over a few pages. */
const start = new Start('browser')
const written: { type: 'text'; text: string }[] = []
const write = (text: string) => void written.push({ type: 'text', text: String(text) })
const scripts = new ScriptRunner({ cua: new Pages(start.world, write), nodeRepl: { write } })

const handlers: Record<
  string,
  (params: { name?: string; arguments?: { code?: string } }) => unknown
> = {
  initialize: () => ({
    protocolVersion: '2024-11-05',
    capabilities: { tools: {} },
    serverInfo: { name: 'cua_repl', version: '1.0.0' },
  }),
  'tools/list': () => ({ tools: [{ name: 'js' }, { name: 'turn_ended' }] }),
  async 'tools/call'({ name, arguments: input }) {
    if (name === 'turn_ended') return { content: [] }
    // Emptied in place, because write keeps adding to this same array. Otherwise the answer would
    // repeat what earlier scripts wrote.
    written.length = 0
    try {
      await scripts.run(input?.code ?? '')
      return { isError: false, content: [...written] }
    } catch (error) {
      // What the script wrote before it failed is left out.
      return { isError: true, content: [{ type: 'text', text: String(error) }] }
    }
  },
}

const input = createInterface({ input: process.stdin })
input.on('close', () => process.exit())
for await (const line of input) {
  const message = JSON.parse(line)
  start.note({ received: message })
  const { id, method, params } = message
  if (id === undefined) continue
  const order = await start.beginAction(`browser ${params?.name ?? method}`)
  // An ordered answer or error takes the handler's place, so the script does not run then.
  const result =
    order?.answer ??
    (order?.error
      ? { isError: true, content: [{ type: 'text', text: order.error }] }
      : await handlers[method]!(params))
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, result })}\n`)
}
