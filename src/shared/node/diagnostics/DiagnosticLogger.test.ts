/*
 * Exercises the logger over a real store in a test folder, so the records checked have been
 * written to the log and read back. The helper at the end builds the pair around one clock that
 * tests move by hand. Its read and log functions go through the logger's own read, which first
 * reports due repeats and losses and flushes the queue, so no test has to flush before checking
 * records. A second process is played by another store on the same folder, or by handing records
 * to receive.
 */
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { makeEnvironment, makeRecord } from '../../../../test/support/diagnostics.ts'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { ProductError } from '../../errors/ProductError.ts'
import { DiagnosticLogger } from './DiagnosticLogger.ts'
import { DiagnosticLogStore } from './DiagnosticLogStore.ts'

const operations = new Set(['settings.get', 'settings.update'])
const hour = 3_600_000

test('a failure is recorded once, a repeated one is counted, and details only when asked for', async () => {
  const { logger, clock, read } = await startLogger()
  const failure = new Error('the same object')
  logger.capture('connector.failed', failure)
  // The logger remembers failure objects it has seen, so this second capture is ignored although
  // it names another event.
  logger.capture('ipc.failed', failure)
  // Each error is a new object, so here the repeat count holds them back: the first is recorded,
  // the other 49 become one logging.repeated.
  for (let n = 0; n < 50; n++) logger.capture('routine.run', new Error('again'), { stage: 'read' })
  logger.capture('email.triage-issue', new Error())
  // A cancellation is lowered to debug level, so it leaves nothing here, while the same call after
  // setDebug is recorded.
  logger.capture('ipc.failed', new ProductError('cancelled', 'Cancelled.'))
  logger.emit('worker.request')
  logger.setDebug(true)
  logger.capture('ipc.failed', new ProductError('cancelled', 'Cancelled.'))
  expect(logger.debugStatus()).toBe(new Date(clock.now + hour / 2).toISOString())
  // Detail ends at exactly this moment, not after it, so the next worker.request is already
  // refused.
  clock.now += hour / 2
  logger.emit('worker.request')
  expect(logger.debugStatus()).toBeNull()

  expect(await read()).toEqual([
    ['error', 'connector.failed', {}],
    ['error', 'routine.run', { stage: 'read' }],
    ['warn', 'email.triage-issue', {}],
    ['info', 'logging.debug', { available: true }],
    ['debug', 'ipc.failed', {}],
    ['warn', 'logging.repeated', { count: 49 }],
  ])
})

test('a failure that comes again after its minute is a record of its own', async () => {
  const { logger, clock, read } = await startLogger()
  // The captures fall at 0, 59,999 and 60,000 ms: the second counts as a repeat, the third is
  // recorded again.
  for (const wait of [0, 59_999, 1]) {
    clock.now += wait
    logger.capture('routine.run', new Error('again'))
  }
  clock.now += 60_000
  expect(await read()).toEqual([
    ['error', 'routine.run', {}],
    ['error', 'routine.run', {}],
    ['warn', 'logging.repeated', { count: 1 }],
  ])
})

test('records carry the operation that they belong to, across awaits and side by side', async () => {
  const { logger, log } = await startLogger()
  logger.setWorkspace('workspace-1')
  const hint = { operationId: '7d444840-9dc0-41d1-b245-5ffdce74fad2' }
  const outer = logger.withOperation(
    'settings.get',
    async () => {
      // The other operation emits after 10 ms, while this one still waits, so a scope shared
      // between them would show up in the records.
      await wait(20)
      const accountHash = logger.hash('me')
      await logger.withContext({ accountHash }, async () =>
        logger.emit('runtime.run', { count: 1 }),
      )
      // An unknown name is not taken over: the record keeps settings.get but gets a fresh id, with
      // the hint's as parent. The account hash is gone because its withContext has ended.
      logger.withOperation('unknown', () => logger.emit('runtime.run', { count: 2 }))
    },
    hint,
  )
  const other = logger.withOperation('settings.update', async () => {
    await wait(10)
    logger.emit('runtime.run', { count: 3 })
  })
  await Promise.all([outer, other])
  logger.emit('runtime.run', { count: 4 })

  const workspaceHash = logger.hash('workspace-1')
  const operationId = expect.stringMatching(/^[\da-f-]{36}$/)
  const records = (await log()).map(({ fields, operation, context }) => [
    fields.count,
    operation,
    context,
  ])
  // The default sort compares rows as text, and each starts with its count, so the order of
  // writing does not matter.
  expect(records.sort()).toEqual([
    [1, 'settings.get', { workspaceHash, ...hint, accountHash: logger.hash('me') }],
    [2, 'settings.get', { workspaceHash, operationId, parentOperationId: hint.operationId }],
    [3, 'settings.update', { workspaceHash, operationId }],
    [4, undefined, { workspaceHash }],
  ])
})

test('records of other processes are made anew, and their losses become this log’s', async () => {
  const { logger, read, log } = await startLogger()
  const context = { runHash: 'a'.repeat(64) }
  const record = makeRecord({ timestamp: '2001-01-01T00:00:00Z', sequence: 9, context })
  // Although it arrives inside an operation, the record must not pick up settings.get: receive
  // runs it with its own context alone.
  logger.withOperation('settings.get', () => logger.receive(record, 'agent'))
  // A record from outside that names an operation is refused, even a known one. This loss, the
  // refused text field and the reported 7 make 9.
  logger.receive({ ...record, operation: 'settings.get' }, 'agent')
  logger.receive({ ...record, fields: { text: 'dear diary' } }, 'agent')
  logger.receive(makeRecord({ event: 'logging.dropped', fields: { count: 7 } }), 'agent')

  expect(await read()).toEqual([
    ['info', 'worker.ready', {}],
    ['warn', 'logging.dropped', { count: 9 }],
  ])
  const [first] = await log()
  expect(first).toMatchObject({ origin: 'agent', component: 'worker', context, sequence: 0 })
  expect(first).not.toHaveProperty('operation')
  // The logger's own logging.dropped record is told apart by its launch id; otherwise the 9 would
  // be counted twice.
  expect(await logger.status()).toMatchObject({
    availability: 'incomplete',
    reason: 'records-omitted',
    dropped: 9,
  })
})

test('while nothing can be written, the newest important records are kept and every loss counted', async () => {
  const folder = await makeTestFolder()
  const state = join(folder, 'state.json')
  await writeFile(state, 'damaged')
  const { logger, log } = await startLogger(folder)
  expect(await logger.status()).toMatchObject({ reason: 'storage-unavailable', dropped: 0 })

  logger.setDebug(true)
  for (let count = 0; count < 10; count++) logger.emit('worker.request', { count })
  for (let count = 0; count < 1010; count++) logger.emit('worker.ready', { count })
  // With the queue full of more important records, a new detail evicts nothing and is itself the
  // loss.
  logger.emit('worker.request')
  // The log reports its losses now and then, which must not cost the records that still wait.
  for (let n = 0; n < 20; n++) await logger.status()

  await rm(state)
  await new DiagnosticLogStore(folder, { operations }).initialize(makeEnvironment())
  // The generation is still empty after the failed start, so maintain opens the log before it
  // reports the losses.
  await logger.maintain()
  const records = await log()
  const counts = records.flatMap(({ event, fields }) =>
    event === 'worker.ready' ? [fields.count] : [],
  )
  // The survivors must be the unbroken tail: if 999 were left, they would run from 11 to 1009.
  expect(counts).toEqual(Array.from({ length: counts.length }, (_, n) => 1010 - counts.length + n))
  expect(counts.length).toBeGreaterThan(990)
  const dropped = 1 + 10 + 1010 + 1 - counts.length
  const reports = records.filter(({ event }) => event === 'logging.dropped')
  // A report that enters a full queue can push out another record, which a later report covers, so
  // only the sum is fixed.
  expect(reports.reduce((sum, { fields }) => sum + fields.count!, 0)).toBe(dropped)
  expect(await logger.status()).toMatchObject({ reason: 'records-omitted', dropped })
})

test('a log that could not begin does so when it is cleared', async () => {
  const folder = await makeTestFolder()
  await writeFile(join(folder, 'state.json'), 'damaged')
  const { logger, read } = await startLogger(folder)
  expect(await logger.status()).toMatchObject({ availability: 'unavailable' })
  // Clearing also opens the log that failed to start, and records nothing until it is done.
  await logger.clear()
  logger.emit('worker.ready')
  expect(await read()).toEqual([['info', 'worker.ready', {}]])
  // One that was lost while it was in use is begun anew, too.
  await rm(join(folder, 'state.json'))
  await logger.maintain()
  expect(await logger.status()).toMatchObject({ availability: 'available' })
})

test('after another process cleared the log, old records and counts are gone', async () => {
  const folder = await makeTestFolder()
  const { logger, read } = await startLogger(folder)
  logger.droppedEvents(3)
  logger.emit('worker.ready', { count: 1 })
  await new DiagnosticLogStore(folder, { operations }).clear()
  // The append carries the old generation and is turned down, whereupon the logger forgets its
  // queue and counts. A record emitted before this flush would be lost with them.
  await logger.flush()
  logger.emit('worker.ready', { count: 2 })
  expect(await read()).toEqual([['info', 'worker.ready', { count: 2 }]])
  expect(await logger.status()).toMatchObject({ availability: 'available', dropped: 0 })
  await logger.clear()
  expect(await logger.status()).toMatchObject({ availability: 'available', oldestAt: null })
})

async function startLogger(folder?: string) {
  folder ??= await makeTestFolder()
  // Store and logger read the time through this object, so changing its now field moves both at
  // once.
  const clock = { now: Date.parse('2030-05-01T08:00:00Z') }
  const now = () => clock.now
  const store = new DiagnosticLogStore(folder, { operations, now })
  const logger = new DiagnosticLogger({ store, operations, environment: makeEnvironment(), now })
  await logger.start()
  onTestFinished(() => logger.close())
  const log = async () => (await logger.read()).records
  const read = async () => (await log()).map(({ level, event, fields }) => [level, event, fields])
  return { logger, clock, log, read }
}
