/*
 * Measures how long the agent worker takes to pass on text and to start, and how much memory it
 * holds at rest, each beside a plainer way of doing the same. A piece of text is itself a clock
 * reading, so its receiver finds the delay by subtracting it from the present time. For the
 * starts, the service in dist runs against a tiny script that answers whatever it is sent.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import type { ServiceProcess } from '../src/platform/Desktop.ts'
import { Services } from '../src/platform/system/Services.ts'
import { AgentWorkerHost } from '../test/support/AgentWorkerHost.ts'
import { megabytes } from './megabytes.ts'
import { medianTimes, middle, report } from './report.ts'

const pieces = 500
const script = [{ times: pieces }]

await measureStream()
await measureStart()

/** From a piece of text on the agent's output to its event at the main process's port. */
async function measureStream() {
  const host = await AgentWorkerHost.start()
  const own: number[] = []
  const plain: number[] = []
  // The two ways take turns, so that a slow spell of the machine touches both. A round counts as
  // the middle of its delays, and the result is the middle of five rounds.
  for (let round = 0; round < 5; round++) {
    own.push(middle(await streamThroughProcess(host)))
    plain.push(middle(await streamPlainly(host)))
  }
  await host.stop()
  report(
    "A piece of text's way to the main process, against reading it",
    middle(own),
    middle(plain),
  )
}

async function streamThroughProcess(host: AgentWorkerHost) {
  const delays: number[] = []
  // This looks at the newest entry of host.messages, so it relies on the host storing a message
  // before it calls its listeners.
  const remove = host.onMessage(() => {
    const message = host.messages.at(-1)
    const event = message?.type === 'run-event' && message.event
    if (event && event.type === 'assistant' && event.partial)
      delays.push(millisecondsSince(event.text))
  })
  const run = await host.startRun(script)
  await run.ended()
  remove()
  return delays
}

async function streamPlainly(host: AgentWorkerHost) {
  const { workspacePath, executablePath } = await host.prepareWorkspace(script)
  const agent = spawn(executablePath, ['--output-format=', 'stream-json'], {
    cwd: workspacePath,
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  agent.stdin.write('{"type":"user","message":{"content":"Hello"}}\n')
  const delays: number[] = []
  for await (const line of createInterface({ input: agent.stdout })) {
    const message = JSON.parse(line)
    if (message.type === 'stream_event') delays.push(millisecondsSince(message.event.delta.text))
    // The loop lasts until the program closes its output. Ending its input after the result tells
    // it that no further message will come.
    if (message.type === 'result') agent.stdin.end()
  }
  return delays
}

function millisecondsSince(reading: string) {
  // Subtracting as BigInt keeps every nanosecond, which a Number of that size might not. A reading
  // of 1000000000 at 1002500000 gives 2.5 ms. Pieces must arrive unjoined, as two readings in one
  // text would parse as one huge number.
  return Number(process.hrtime.bigint() - BigInt(reading)) / 1e6
}

/** The built process against one that only says that it is there. */
async function measureStart() {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
  const ready = `{ to: 0, message: 'ready', ports: [] }`
  writeFileSync(join(folder, 'bare.mjs'), `process.on('message', () => process.send(${ready}))`)
  const built = new Services(resolve('dist'))
  const bare = new Services(folder)
  const startBuilt = () => {
    const service = built.fork('agent-worker.js', 'Tavrin Agent Runtime')
    const [port, far] = built.createPortPair()
    // The listener is set before the connect message goes out, so that the first answer cannot be
    // missed.
    const ready = new Promise<void>((resolve) => port.on('message', () => resolve()))
    port.start()
    service.post({ type: 'connect' }, [far])
    return { service, ready }
  }
  const startBare = () => {
    const service = bare.fork('bare.mjs', 'Bare')
    const ready = new Promise<void>((resolve) => service.on('message', () => resolve()))
    service.post('hello')
    return { service, ready }
  }
  const measured = (start: typeof startBuilt) => async () => {
    const { service, ready } = start()
    await ready
    // Ending the service is left to the caller, which keeps the shutdown out of this function's
    // own duration.
    return () => end(service)
  }
  const [start, bareStart] = await medianTimes(11, measured(startBuilt), measured(startBare))
  report('Start until the process is ready, against an empty one', start, bareStart)

  const resting = [startBuilt(), startBare()]
  await Promise.all(resting.map(({ ready }) => ready))
  await wait(5000)
  const [size, bareSize] = resting.map(({ service }) => megabytes(service.pid!))
  report('Memory at rest, against an empty one', size!, bareSize!, undefined, 'MB')
  await Promise.all(resting.map(({ service }) => end(service)))
  rmSync(folder, { recursive: true })
}

async function end(service: ServiceProcess) {
  // Listening comes before the kill, so the exit cannot slip by unheard.
  const ended = new Promise((resolve) => service.on('exit', resolve))
  service.kill()
  await ended
}
