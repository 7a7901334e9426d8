/*
 * Runs exports against a real logger and log store in a test folder, with a clock that the tests
 * move by hand. Each test logs some events, prepares an export for a window number, then reads it
 * back with the id from the preview. The checks cover what the archive holds, how it is cut to
 * size and hours, and when a preview stops being readable.
 */
import { execFile } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { makeEnvironment } from '../../../../test/support/diagnostics.ts'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { ProductError } from '../../errors/ProductError.ts'
import type { DiagnosticFields } from '../../records/diagnosticFields.ts'
import { DiagnosticExports } from './DiagnosticExports.ts'
import { DiagnosticLogger } from './DiagnosticLogger.ts'
import { DiagnosticLogStore } from './DiagnosticLogStore.ts'

const run = promisify(execFile)
const operations = new Set(['settings.get'])
const minute = 60_000
const windowId = 1
const expired = {
  code: 'not-found',
  message: 'This diagnostic preview expired. Prepare a new preview.',
}

test('the exported file opens, and holds no account, path or text of the user', async () => {
  const { logger, exports, folder } = await startExports()
  // A name that no random id or digest can hold.
  const secrets = ['nora@example.com', 'workspace-of-nora', '/home/nora/Diary.md', 'Dear diary']
  const [account = '', workspace = '', path = '', text = ''] = secrets
  logger.setWorkspace(workspace)
  // The same private values sit in the message, in extra properties and in the stack, so each
  // route into a record is tried. Only the last stack frame names a file of the program folder,
  // and it should come out as main:3:4.
  const failure = Object.assign(
    new ProductError('not-found', `${text}: ${path}`, { path, account }),
    {
      stack: `ProductError: ${text}\n  at read (${path}:1:2)\n  at read (file://${folder}/main.js:3:4)`,
    },
  )
  logger.withContext({ accountHash: logger.hash(account) }, () => {
    // The operation's name is itself private text here, and it is not in the operations set.
    logger.withOperation(text, () => logger.capture('workspace.failed', failure))
    logger.emit('workspace.failed', { path } as DiagnosticFields)
    logger.capture('connector.failed', `${account} said: ${text}`)
  })

  const { id, ...preview } = await exports.prepare(windowId, 24)
  const bytes = await exports.exportBytes(windowId, id)
  expect(preview).toMatchObject({ recordCount: 3, omitted: 0, dropped: 1, zipBytes: bytes.length })
  const file = join(folder, 'export.zip')
  await writeFile(file, bytes)
  expect((await run('unzip', ['-t', file])).stdout).toContain('No errors detected')
  const { stdout: content } = await run('unzip', ['-p', file])
  // The short words catch a value that was split or shortened, which a search for the whole value
  // would miss.
  for (const secret of [...secrets, folder, 'nora', 'diary']) expect(content).not.toContain(secret)
  // What it holds instead, as shown to the user before.
  expect(content).toContain('"frames":["main:3:4"]')
  const { records } = await exports.page(windowId, id)
  // Three records fit on one page, so the page must match consecutive lines of the exported file.
  expect(content).toContain(records.map((record) => JSON.stringify(record)).join('\n'))
})

test('an export too large loses its oldest records, and says so', async () => {
  const { logger, exports } = await startExports({ maximumBytes: 5000 })
  // Random digits compress badly, which keeps 500 records well above the 5000 bytes allowed.
  for (let count = 0; count < 500; count++)
    logger.emit('worker.ready', { count, durationMs: Math.random() })
  const { id, recordCount, omitted, incomplete, zipBytes } = await exports.prepare(windowId, 1)
  expect([omitted, incomplete]).toEqual([500 - recordCount, true])
  expect(recordCount).toBeGreaterThan(50)
  expect(zipBytes).toBeLessThanOrEqual(5000)
  // Starting ten before the end gives the counts 490 to 499, which shows that the cut was made at
  // the old end.
  const { records } = await exports.page(windowId, id, recordCount - 10)
  expect(records.map(({ fields }) => fields.count)).toEqual(
    Array.from({ length: 10 }, (_, n) => 490 + n),
  )
})

test('only the last hours are exported', async () => {
  const { logger, exports, clock } = await startExports()
  logger.emit('worker.ready', { count: 1 })
  // One minute past the hour puts the record outside a one-hour export, though a 24-hour export
  // still finds it in the log.
  clock.now += 61 * minute
  const { id } = await exports.prepare(windowId, 1)
  expect((await exports.page(windowId, id)).records).toEqual([])
  expect((await exports.prepare(windowId, 24)).recordCount).toBe(1)
})

test('an export ends after ten minutes, with a new one, and when the log is cleared', async () => {
  const { logger, exports, clock } = await startExports()
  // The expectation is attached at once, so the rejection has a handler before the second call
  // cancels this preparation.
  const first = expect(exports.prepare(windowId, 1)).rejects.toMatchObject({ code: 'cancelled' })
  const second = exports.prepare(windowId, 1)
  const otherWindow = await exports.prepare(2, 1)
  await first
  const { id } = await second

  // The clock has stood still since the preview was made, so this is its last valid millisecond;
  // one more reaches expiresAt, which already counts as expired. The real timer doesn't follow
  // this clock, so the comparison in the lookup is what is tested.
  clock.now += 10 * minute - 1
  await exports.page(windowId, id)
  // An id from window 2 is refused under window 1 just as an expired one is.
  await expect(exports.page(windowId, otherWindow.id)).rejects.toMatchObject(expired)
  clock.now++
  await expect(exports.exportBytes(windowId, id)).rejects.toMatchObject(expired)

  const next = await exports.prepare(windowId, 1)
  await logger.clear()
  await expect(exports.page(windowId, next.id)).rejects.toMatchObject(expired)
})

async function startExports({ maximumBytes }: { maximumBytes?: number } = {}) {
  const folder = await makeTestFolder()
  // Store, logger and exports share this object's time, so moving it once moves all three.
  const clock = { now: Date.parse('2030-05-01T08:00:00Z') }
  const now = () => clock.now
  const store = new DiagnosticLogStore(join(folder, 'log'), { operations, now })
  const logger = new DiagnosticLogger({ store, operations, environment: makeEnvironment(), now })
  await logger.start()
  onTestFinished(() => logger.close())
  const exports = new DiagnosticExports({ store, logger, now, maximumBytes })
  return { folder, clock, logger, exports }
}
