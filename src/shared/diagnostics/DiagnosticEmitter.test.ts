/*
 * Checks what the emitter lets out: how many records, what remains of an error, and which stack
 * frames. The first three tests collect its records in an array through the callback that it is
 * given, so they can look at them right after a call. The last one starts a real child process and
 * reads the records from its messages.
 */
import { once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { runBundled } from '../../../test/support/runBundled.ts'
import { EvidenceUnavailableError } from '../errors/storageErrors.ts'
import type { DiagnosticRecord } from '../records/diagnostics.ts'
import { DiagnosticEmitter } from './DiagnosticEmitter.ts'

test('at most 100 records leave in a second, and the next ones tell how many were lost', () => {
  // With `performance` alone faked, the seconds pass when the test advances them.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const { emitter, records } = makeEmitter()
  for (let count = 0; count < 148; count++) emitter.emit('worker.ready', { count })
  expect(records).toHaveLength(100)

  // Of 148 records 100 arrived, so the first report says 48. The record with -1 never arrives and
  // counts as a loss itself, which is told a second later, before 150.
  vi.advanceTimersByTime(1001)
  emitter.emit('worker.ready', { count: -1 })
  emitter.emit('worker.ready', { count: 149 })
  vi.advanceTimersByTime(1001)
  emitter.emit('worker.ready', { count: 150 })
  expect(records.slice(100).map(({ event, fields }) => [event, fields.count])).toEqual([
    ['logging.dropped', 48],
    ['worker.ready', 149],
    ['logging.dropped', 1],
    ['worker.ready', 150],
  ])
})

// The comparison fails on additional keys, so a message such as the path in the failed read must
// not come along. The proxy throws on reading any property, and still has to yield a record.
test.each([
  {
    name: 'an abort',
    failure: new DOMException('Stopped.', 'AbortError'),
    error: { kind: 'Unknown', code: 'cancelled', cause: 'unknown' },
  },
  { name: 'a text', failure: 'Too many requests', error: { kind: 'Unknown', cause: 'rate-limit' } },
  {
    name: 'an answer of a server',
    failure: Object.assign(new Error(), { status: 404 }),
    error: { kind: 'Error', httpStatus: 404, cause: 'not-found' },
  },
  {
    name: 'a failed read',
    failure: Object.assign(new TypeError('/home/ada'), { code: 'ENOENT' }),
    error: { kind: 'TypeError', systemCode: 'ENOENT', cause: 'internal-error' },
  },
  {
    name: 'a failure of our own',
    failure: new EvidenceUnavailableError('storage-busy'),
    error: { kind: 'Unknown', cause: 'unavailable' },
  },
  {
    name: 'something that refuses to be read',
    failure: new Proxy({}, { get: () => raise() }),
    error: { kind: 'Unknown', cause: 'unknown' },
  },
  { name: 'nothing', failure: null, error: { kind: 'Unknown', cause: 'unknown' } },
])('$name is reduced to what tells nothing of the user', ({ failure, error }) => {
  const { emitter, records } = makeEmitter()
  emitter.capture('worker.failed', failure)
  expect(records[0]?.error).toEqual({ ...error, frames: [] })
})

// The first line is the message, though it looks like a frame. The hashes of built assets are cut
// off, so `index-SettingsPage-C-1o51zq` becomes `index-SettingsPage`. Node's own modules and the
// files in the notes folder are left out, `domain.js` too, although its name ends in `main`.
test('frames name only the system’s own program files', () => {
  const { emitter, records } = makeEmitter()
  const stack = [
    'Error: at main (/home/ada/dist/main.js:1:1)',
    '    at save (file:///opt/tavrin/dist/agent-worker.js:12:34)',
    '    at C:\\Program Files\\Tavrin\\dist\\main.js:5:6',
    '    at click (file:///opt/tavrin/dist/main_window/assets/index-Bx_9-a1c.js:7:8)',
    '    at save (https://tavrin.internal/assets/index-SettingsPage-C-1o51zq.js:9:1)',
    '    at Socket.emit (node:events:524:28)',
    '    at /home/ada/notes/domain.js:9:10',
    '    at /home/ada/notes/my-secret.js:9:10',
  ].join('\n')
  emitter.capture('worker.failed', Object.assign(new Error(), { stack }))
  expect(records[0]?.error?.frames).toEqual([
    'agent-worker:12:34',
    'main:5:6',
    'index:7:8',
    'index-SettingsPage:9:1',
  ])
})

test('a background process reports its start, its requests’ operations and its own crash', async () => {
  const worker = await runBundled('test/programs/crashingWorker.ts', [], {
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  const records: DiagnosticRecord[] = []
  worker.on('message', ({ record }: { record: DiagnosticRecord }) => records.push(record))
  // Both events are awaited together, so that neither can pass before someone listens. The exit
  // alone is not enough, as messages may still arrive until the channel has closed.
  const [[code]] = await Promise.all([once(worker, 'exit'), once(worker, 'disconnect')])
  expect(code).toBe(1)
  // Expected on the record of the run, but not on the start or the crash, whose contexts are
  // empty.
  const context = { operationId: '7d444840-9dc0-41d1-b245-5ffdce74fad2' }
  expect(records.map(({ event, context, error }) => [event, context, error?.kind])).toEqual([
    ['worker.ready', {}, undefined],
    ['runtime.run', context, undefined],
    ['worker.failed', {}, 'RangeError'],
  ])
})

function makeEmitter() {
  const records: DiagnosticRecord[] = []
  const emitter = new DiagnosticEmitter('agent', (record) => records.push(record))
  return { emitter, records }
}

/**
 * A function, because `throw` is a statement and cannot stand as the body of a short arrow
 * function.
 */
function raise(): never {
  throw new Error('Not readable')
}
