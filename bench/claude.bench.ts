/*
 * Measures what the Claude runtime adds between the user and Claude's program: how many programs
 * it starts, how long a message waits for its session, and how late a piece of text reaches the
 * reader. One ClaudeHost serves the three measurements in turn. Starts are counted as the growth
 * of agents.starts(), so nothing else may start an agent meanwhile.
 */
import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { AgentWorkerHost } from '../test/support/AgentWorkerHost.ts'
import { ClaudeHost } from '../test/support/ClaudeHost.ts'
import { medianTimes, middle, report } from './report.ts'

const pieces = 500

const host = await ClaudeHost.start()
const { runtime, agents, workspacePath } = host
// The prompt "Stream" gets 500 pieces as its answer, which delaysAtReader relies on.
agents.when('Stream', (model) => model.take({ times: pieces }))
await measureStart()
await measureInquiries()
await measureStream()
await host.close()

/** From a message of the user until the agent begins, with the account bound as the registry does it. */
async function measureStart() {
  const begin = async () => {
    await runtime.inspectAccountScope()
    await runtime.inspectAccountScope()
    const { events } = await runtime.start(host.request('Hello'))
    // Returning at the session event also closes the iterator of events, so the rest of the answer
    // is not read.
    for await (const { type } of events) if (type === 'session') return
  }
  // The next message comes when the account has to be asked for again.
  const pause = () => new Promise((resolve) => setTimeout(resolve, 2100))
  // One beginning and a pause go first, so that the count is of a later message and not of the
  // very first.
  await begin()
  await pause()
  const before = agents.starts().length
  await begin()
  report('A message until Claude begins', agents.starts().length - before, 1, 3, 'starts')
  await pause()
  // This resolves to the function pause without calling it, just as beginPlainly resolves to the
  // function that kills its agent.
  const [own, floor] = await medianTimes(9, () => begin().then(() => pause), beginPlainly)
  report('The same in time, against starting its program', own, floor)
}

async function beginPlainly() {
  const agent = spawn(agents.claude, ['--output-format=', 'stream-json'], {
    cwd: workspacePath,
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  agent.stdin.write('{"type":"user","message":{"content":"Hello"}}\n')
  for await (const line of createInterface({ input: agent.stdout })) {
    if (JSON.parse(line).subtype === 'init') break
  }
  return () => {
    agent.kill()
  }
}

/** What the window asks at its start, in two places at once. */
async function measureInquiries() {
  const before = agents.starts().length
  const askAll = () => [
    runtime.inspectModelCatalog(workspacePath),
    runtime.inspectSkillCatalog(workspacePath),
    runtime.inspectUsage(workspacePath),
  ]
  // Two callers ask three questions at the same moment. Six sessions would mean that nothing was
  // shared, and three that each question was asked once.
  await Promise.all([...askAll(), ...askAll()])
  const starts = agents.starts().slice(before)
  const sessions = starts.filter(({ arguments: [first] }) => first === '--output-format')
  report('Models, skills and usage, asked for twice', sessions.length, 3, 1, 'starts')
}

/** From a piece of text on the agent's output to the reader of the run. */
async function measureStream() {
  const port = await AgentWorkerHost.start()
  const own: number[] = []
  const floor: number[] = []
  for (let round = 0; round < 7; round++) {
    own.push(middle(await delaysAtReader()))
    // The floor takes the same number of pieces only as far as the worker's port, so what exceeds
    // it is spent on the way from there to the reader.
    floor.push(middle(await delaysAtPort(port)))
  }
  await port.stop()
  report(
    "A piece of Claude's text to its reader, against its arrival in the main process",
    middle(own),
    middle(floor),
    1.5,
  )
}

async function delaysAtReader() {
  const delays: number[] = []
  const { events } = await runtime.start(host.request('Stream'))
  for await (const event of events) {
    if (event.type === 'assistant' && event.partial) delays.push(millisecondsSince(event.text))
  }
  return delays
}

async function delaysAtPort(port: AgentWorkerHost) {
  const delays: number[] = []
  const remove = port.onMessage((message) => {
    // Messages of other kinds may have no event, which the optional access below passes over.
    const { event } = message as { event?: { type: string; partial?: boolean; text: string } }
    if (event?.type === 'assistant' && event.partial) delays.push(millisecondsSince(event.text))
  })
  const run = await port.startRun([{ times: pieces }])
  await run.ended()
  remove()
  return delays
}

function millisecondsSince(reading: string) {
  // The difference is taken in whole nanoseconds before it becomes a Number: 3500000 of them give
  // 3.5 ms.
  return Number(process.hrtime.bigint() - BigInt(reading)) / 1e6
}
