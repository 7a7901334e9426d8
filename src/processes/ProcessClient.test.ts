/*
 * Runs a ProcessClient against small bundled programs and checks what callers see when a process
 * starts, answers, fails, hangs, idles or is disposed. Each test opens its client through
 * openClerk, which empties the shared events list and installs a recording diagnostics facade.
 * Records made on this side and records sent by the process land in that one list, so its order
 * shows the life of the process. The tests share this list and the facade, so they must run one
 * after the other.
 */
import { setImmediate as eventLoopTurn } from 'node:timers/promises'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { clerkProtocol } from '../../test/programs/clerkProtocol.ts'
import { bundlePrograms } from '../../test/support/bundlePrograms.ts'
import { Services } from '../platform/system/Services.ts'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import { sha256Hex } from '../shared/node/sha256Hex.ts'
import { isProcessAlive } from '../shared/node/storage/isProcessAlive.ts'
import type { DiagnosticRecord } from '../shared/records/diagnostics.ts'
import { routineProblem } from '../shared/routines/routineProblem.ts'
import { ProcessClient } from './ProcessClient.ts'

type Clerk = ProcessClient<typeof clerkProtocol>
/**
 * Taken from the constructor, because the client doesn't export the type of its options.
 */
type ClerkOptions = ConstructorParameters<typeof ProcessClient<typeof clerkProtocol>>[1]

const operationId = '7d444840-9dc0-41d1-b245-5ffdce74fad2'
const events: [string, unknown][] = []

/**
 * Needs a running test, since onTestFinished registers the cleanup. The changes are spread last
 * and so replace any default.
 */
async function openClerk(changes?: Partial<ClerkOptions>): Promise<Clerk> {
  const programs = { clerk: 'test/programs/clerkService.ts', echo: 'test/programs/echoService.ts' }
  const services = new Services(await bundlePrograms(programs))
  events.length = 0
  diagnostics.install({
    emit: (event, fields) => events.push([event, fields]),
    capture() {},
    // Takes what the process records itself, handed over by monitorWorker. These entries carry an
    // origin, while those emitted on this side have only their own fields.
    receive(record, origin) {
      const { event, context } = record as DiagnosticRecord
      events.push([event, { origin, ...context }])
    },
    // withDiagnosticContext adds this to a message, so the operationId comes back in the record
    // that the process makes of a request.
    context: () => ({ operationId }),
    hash: sha256Hex,
  })
  const clerk = new ProcessClient(services, {
    program: 'clerk.mjs',
    title: 'Tavrin Clerk',
    origin: 'import',
    label: 'Clerk',
    protocol: clerkProtocol,
    timeLimitMs: 30_000,
    // The given ask posts straight to the process, whereas request would first wait for the start
    // that this call belongs to.
    initialize: (ask) => ask('initialize', { name: 'Ada' }),
    ...changes,
  })
  // Also runs when a test fails halfway, so no process outlives its test.
  onTestFinished(() => clerk.dispose())
  return clerk
}

/**
 * This is a request like any other: it starts a process if none is running, and puts off the idle
 * end.
 */
const processOf = async (clerk: Clerk) => (await clerk.request('introduce', {})).processId

afterEach(() => {
  vi.useRealTimers()
  diagnostics.install({ emit() {}, capture() {} })
})

test('the first requests start one process together, which is initialised before them', async () => {
  const clerk = await openClerk()
  // Both are asked before any process exists, so they must share one start; equal process ids
  // prove it.
  const [first, second] = await Promise.all([
    clerk.request('introduce', {}),
    clerk.request('introduce', { runId: 'r1' }),
  ])
  expect(first).toEqual({ name: 'Ada', processId: expect.any(Number) })
  expect(second).toEqual(first)
  // Only the second request had a runId, so only its record has a runHash. The initialize request
  // leaves no record here.
  expect(events).toEqual([
    ['worker.started', { stage: 'startup' }],
    ['worker.ready', { origin: 'import' }],
    ['worker.request', { origin: 'import', operationId }],
    ['worker.request', { origin: 'import', operationId, runHash: sha256Hex('r1') }],
  ])

  const told: number[] = []
  const counted = clerk.request('count', { to: 3, everyMs: 1 }, { onProgress: (n) => told.push(n) })
  expect(await counted).toBe(3)
  expect(told).toEqual([1, 2, 3])
})

test('what goes wrong with one request is told to its caller alone', async () => {
  const clerk = await openClerk()
  const misbehave = (how: 'refuse' | 'fail' | 'fill the disk' | 'answer wrongly') =>
    clerk.request('misbehave', { how })
  // Counts beside all the failures below and is awaited last, to show that none of them disturbed
  // it.
  const counted = clerk.request('count', { to: 10, everyMs: 10 })

  await expect(misbehave('refuse')).rejects.toMatchObject({
    code: 'policy-blocked',
    message: 'Not today.',
    detail: { until: 'Monday' },
  })
  await expect(misbehave('fail')).rejects.toMatchObject({
    code: 'internal',
    message: 'The pen broke.',
  })
  // The failure is kept as a value, because routineProblem must still recognise the full disk
  // after the error has crossed from the process.
  const full = await misbehave('fill the disk').catch((failure) => failure)
  expect(routineProblem('memory-tidy-daily', full)).toMatchObject({ code: 'storage-full' })
  await expect(misbehave('answer wrongly')).rejects.toThrow('expected string')
  await expect(clerk.request('count', { to: 1000, everyMs: 1 })).rejects.toThrow('expected number')
  expect(await counted).toBe(10)
})

test('a caller that gives up, or waits too long, is free at once, and the process stops working', async () => {
  const clerk = await openClerk()
  const processId = await processOf(clerk)
  const interrupted: number[] = []
  // The process announces each request that it breaks off, which shows that the cancel message
  // reached it.
  clerk.on('interrupted', (number) => interrupted.push(number))

  const stop = new AbortController()
  // Aborting on the first progress makes sure that the work has begun. Left alone, it would take
  // 100 × 50 ms, or five seconds.
  const cancelled = clerk.request(
    'count',
    { to: 100, everyMs: 50 },
    { signal: stop.signal, onProgress: () => stop.abort(new Error('Enough.')) },
  )
  await expect(cancelled).rejects.toThrow('Enough.')

  // The limit of one second passes long before the count ends. Without endWhenLate only this
  // request is given up, so the process id below stays the same.
  const late = clerk.request('count', { to: 100, everyMs: 50 }, { timeLimitMs: 1000 })
  await expect(late).rejects.toMatchObject({
    code: 'runtime-unavailable',
    problem: 'timed-out',
    message: 'Clerk timed out',
  })
  // The callers are free before the process hears of it, hence the polling.
  await expect.poll(() => interrupted).toHaveLength(2)
  expect(await processOf(clerk)).toBe(processId)
})

test('a crash fails those who wait; the next request starts again, until the second crash', async () => {
  const clerk = await openClerk({ messages: { 'given-up': 'The clerk has left.' } })
  const crash = () => clerk.request('misbehave', { how: 'crash' })
  const counted = clerk.request('count', { to: 100, everyMs: 100 })
  // Both expectations are attached before the crash, so neither rejection goes unhandled.
  await Promise.all([
    expect(counted).rejects.toThrow('Clerk crashed'),
    expect(crash()).rejects.toMatchObject({ problem: 'crashed' }),
  ])
  // This good answer doesn't clear the count of crashes: the next one is still the second, after
  // which no process is started.
  await processOf(clerk)
  await expect(crash()).rejects.toThrow('Clerk crashed')
  await expect(processOf(clerk)).rejects.toThrow('The clerk has left.')
  expect(events.filter(([event]) => event === 'worker.failed')).toEqual([
    ['worker.failed', { exitCode: 3 }],
    ['worker.failed', { exitCode: 3 }],
  ])
})

test('ends that were asked for are no crashes: for quiet, hung and disposed processes', async () => {
  const clerk = await openClerk({ endWhenLate: true, idleMs: () => 200 })
  const seen = new Set<number>()
  // Three ends are more than the two crashes that make a client give up, so counting them as
  // crashes would fail here.
  for (let round = 0; round < 3; round++) {
    seen.add(await processOf(clerk))
    await clerk.end()
  }
  // Nothing is asked after this, so the idle timer ends the process after 200 ms.
  const quiet = await processOf(clerk)
  await expect.poll(() => isProcessAlive(quiet)).toBe(false)

  const hung = await processOf(clerk)
  const counted = clerk.request('count', { to: 100, everyMs: 100 })
  // With endWhenLate the late answer ends the whole process, so the count beside it fails with the
  // same words.
  const late = clerk.request('misbehave', { how: 'hang' }, { timeLimitMs: 100 })
  await Promise.all([
    expect(late).rejects.toThrow('Clerk timed out'),
    expect(counted).rejects.toThrow('Clerk timed out'),
  ])
  const last = await processOf(clerk)
  expect(isProcessAlive(hung)).toBe(false)
  // Three from the rounds, then quiet, hung and last: six different processes.
  expect(new Set([...seen, quiet, hung, last]).size).toBe(6)

  const waiting = clerk.request('count', { to: 100, everyMs: 100 })
  // Attached before dispose is awaited, as the rejection arrives during that wait.
  const refused = expect(waiting).rejects.toMatchObject({
    code: 'cancelled',
    message: 'Clerk stopped',
  })
  await clerk.dispose()
  expect(isProcessAlive(last)).toBe(false)
  await refused
  await expect(processOf(clerk)).rejects.toThrow('Clerk stopped')
  expect(events.map(([event]) => event)).not.toContain('worker.failed')
})

test('a client disposed while its process starts leaves none behind', async () => {
  const clerk = await openClerk()
  const asked = expect(processOf(clerk)).rejects.toThrow('Clerk stopped')
  // A pause of any length could be longer than the start.
  while (events.length === 0) await eventLoopTurn()
  // There is no worker.ready yet, so the disposal falls in the middle of the start.
  expect(events).toEqual([['worker.started', { stage: 'startup' }]])
  await clerk.dispose()
  await asked
  // An exit code other than 0 is recorded as stopped only for a process that killWorker has
  // marked.
  expect(events.slice(1)).toEqual([['worker.stopped', { exitCode: 143 }]])
})

test('a process may swell and crash as often as its client allows', async () => {
  // Three crashes follow, one more than the default allows.
  const clerk = await openClerk({ maximumCrashes: Number.POSITIVE_INFINITY })
  for (const how of ['swell', 'crash', 'crash'] as const) {
    await expect(clerk.request('misbehave', { how })).rejects.toThrow('Clerk crashed')
  }
  await processOf(clerk)
})

test('a process can answer one request after the other', async () => {
  const clerk = await openClerk({ title: 'Tavrin Patient Clerk' })
  const told: string[] = []
  const count = (name: string) =>
    clerk.request('count', { to: 2, everyMs: 5 }, { onProgress: (n) => told.push(`${name}${n}`) })
  await Promise.all([count('a'), count('b')])
  // Both were asked at once; answered side by side, they could have mixed as a1, b1, a2, b2.
  expect(told).toEqual(['a1', 'a2', 'b1', 'b2'])
})

test.each([
  { program: 'gone.mjs', message: 'Clerk exited during startup', starts: 2 },
  { program: 'echo.mjs', message: 'Clerk did not become ready', starts: 2 },
  // It works well and says what is wrong, which the user may mend meanwhile.
  { program: 'clerk.mjs', message: 'A clerk needs a name.', starts: 3 },
])('a start can fail: $message', async ({ program, message, starts }) => {
  // Only these two are faked, so messages and process events still arrive in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const clerk = await openClerk({ program, initialize: (ask) => ask('initialize', { name: '' }) })
  // With two starts, rounds 1 and 2 fail with the message and round 3 is refused without a start.
  // With three starts, every round gets the message.
  for (let round = 1; round <= 3; round++) {
    const asked = expect(processOf(clerk)).rejects.toThrow(
      round <= starts ? message : 'Clerk is unavailable after repeated crashes',
    )
    await expect
      .poll(() => events.filter(([event]) => event === 'worker.started').length)
      .toBe(Math.min(round, starts))
    // Lets the wait for readiness run out without spending ten real seconds. The poll above comes
    // first, so that the process has been started when the clock moves.
    if (program === 'echo.mjs') vi.advanceTimersByTime(10_000)
    await asked
  }
})
