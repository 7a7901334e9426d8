/*
 * Measures how long the Codex runtime keeps the main process busy, with a flood of small
 * notifications and with one very long line. The runtime talks to a small scripted agent, whose
 * output is prepared in files so that making it costs next to nothing. Time comes from the event
 * loop's own account of its activity, which leaves out waiting, and is set against parsing the
 * same JSON.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { performance } from 'node:perf_hooks'
import { CodexRuntime } from '../src/runtime/codex/CodexRuntime.ts'
import { middle, report } from './report.ts'

/**
 * The agent answers each line with the id it came with, and unknown methods with an empty result.
 * The long answer is put together as text, which spares the agent from serializing it. After
 * turn/start it waits 50 ms before the flood, which gives the reader time to take its first
 * measurement.
 */
const agent = `
  import { readFileSync } from 'node:fs'
  import { createInterface } from 'node:readline'
  const read = (name) => readFileSync(new URL(name, import.meta.url), 'utf8')
  const say = (message) => process.stdout.write(JSON.stringify(message) + '\\n')
  const answers = {
    'account/read': { account: { type: 'chatgpt' } },
    'thread/start': { thread: { id: 'thread' } },
    'turn/start': { turn: { id: 'turn' } },
  }
  const stream = read('stream')
  const long = read('long')
  if (process.argv[2] === '--version') console.log('codex 1.0.0')
  else createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line)
    if (method === 'long') return process.stdout.write('{"id":' + id + ',"result":' + long + '}\\n')
    say({ id, result: answers[method] ?? {} })
    if (method !== 'turn/start') return
    setTimeout(() => {
      process.stdout.write(stream)
      say({ method: 'turn/completed', params: { threadId: 'thread', turn: { id: 'turn', status: 'completed' } } })
    }, 50)
  })
`
const rounds = 15
const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
const stream = notifications(20_000)
/**
 * The sentence has 15 characters, so this makes 16,500,011 with the JSON around it.
 */
const longAnswer = JSON.stringify({ data: 'A word or two. '.repeat(1_100_000) })
/**
 * The runtime's files are written from stream and longAnswer, so both must exist by now.
 */
const runtime = openRuntime()
await measureStream()
await measureLongLine()
runtime.dispose()
rmSync(folder, { recursive: true })

/** What the main process is busy with, from the first piece of a text to its reader having all. */
async function measureStream() {
  const own: number[] = []
  const plain: number[] = []
  for (let round = 0; round < rounds; round++) {
    const run = await runtime.start({
      runId: `run-${round}`,
      workspaceId: 'workspace',
      workspacePath: folder,
      prompt: 'Hello',
      mode: 'library-analysis',
    })
    // Taken once the run has started, so that the start itself is not counted.
    const before = performance.eventLoopUtilization()
    let pieces = 0
    for await (const event of run.events) if (event.type === 'assistant') pieces++
    own.push(performance.eventLoopUtilization(before).active)
    // Each notification must arrive as one event. Joined or lost pieces would make the runtime
    // look faster than it is.
    if (pieces !== stream.length) throw new Error(`Of ${stream.length} pieces came ${pieces}.`)

    const start = performance.now()
    for (const line of stream) JSON.parse(line)
    plain.push(performance.now() - start)
  }
  report(
    '20,000 pieces of text from ChatGPT to their reader, against parsing',
    middle(own),
    middle(plain),
    5,
  )
}

/** How long an answer of 16 MB in one line holds up everything else. */
async function measureLongLine() {
  const client = await runtime.connect()
  const own: number[] = []
  const plain: number[] = []
  for (let round = 0; round < rounds; round++) {
    const before = performance.eventLoopUtilization()
    await client.request('long')
    own.push(performance.eventLoopUtilization(before).active)

    const start = performance.now()
    JSON.parse(longAnswer)
    plain.push(performance.now() - start)
  }
  report('A line of 16 MB from ChatGPT, against parsing', middle(own), middle(plain), 2)
}

function notifications(count: number) {
  return Array.from({ length: count }, (_, index) =>
    JSON.stringify({
      method: 'item/agentMessage/delta',
      params: { threadId: 'thread', turnId: 'turn', itemId: 'message', delta: ` word ${index}` },
    }),
  )
}

/** A runtime whose agent says all at once: its own pace must not count. */
function openRuntime() {
  const program = join(folder, 'codex')
  const file = (name: string, content: string, mode = 0o600) =>
    writeFileSync(join(folder, name), content, { mode })
  // The last line needs its line break too, because the agent writes the completed turn right
  // after it.
  file('stream', `${stream.join('\n')}\n`)
  file('long', longAnswer)
  file('agent.mjs', agent)
  // The runtime needs a program that it can execute, hence the mode 0o700. With exec the shell
  // becomes Node, so a signal to the process reaches the agent itself, and "$@" hands on arguments
  // such as --version.
  file(
    'codex',
    `#!/bin/sh\nexec "${process.execPath}" "${join(folder, 'agent.mjs')}" "$@"\n`,
    0o700,
  )
  return new CodexRuntime({
    stateDirectory: folder,
    configuredExecutablePath: () => program,
    openLink: async () => {},
    writeText: async () => {},
    ports: {},
  })
}
