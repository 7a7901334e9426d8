/*
 * Tests how a file monitor starts, reports and closes, in two ways. The first two tests run the
 * real monitor on a temporary folder, which the hooks make and remove. The others hand scripted
 * monitors to the starter through startWith and use fake timers, so that the pauses and the limit
 * of a minute pass without waiting.
 */
import { mkdir, mkdtemp, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type StartedFileMonitor, startFileMonitor } from './startFileMonitor.ts'

let parent: string
let root: string

beforeEach(async () => {
  // A workspace inside a folder whose name is ignored below the workspace.
  parent = await realpath(await mkdtemp(join(tmpdir(), 'monitor-')))
  root = join(parent, 'node_modules', 'vault')
  await mkdir(join(root, '.tav'), { recursive: true })
  await writeFile(join(root, 'there.md'), 'x')
})
afterEach(async () => {
  vi.useRealTimers()
  await rm(parent, { recursive: true, force: true })
})

const options = () => ({
  root,
  ignoreInitial: true,
  ignored: [/(^|\/)(\.tav|\.git|node_modules)(\/|$)/],
  stabilityMs: 60,
  settlePollMs: 20,
})

test('changes by other programs are reported, until the monitor is closed', async () => {
  const events: string[] = []
  const errors: unknown[] = []
  const monitor = startFileMonitor(options(), {
    onEvent: (event, path) => events.push(`${event} ${relative(root, path)}`),
    onError: (error) => errors.push(error),
  })
  await monitor.ready
  await writeFile(join(root, '.tav/state.json'), '{}')
  await writeFile(join(parent, 'outside.md'), 'x')
  // This link leads back to a folder above the workspace. If it were followed, outside.md and the
  // workspace itself would turn up again below it.
  await symlink(parent, join(root, 'loop'))
  await mkdir(join(root, 'Notes'))
  await writeFile(join(root, 'Notes/new.md'), 'one')
  // Each change waits for the event of the one before, so that a later write or rename cannot hide
  // it.
  await vi.waitFor(() => expect(events).toContain('add Notes/new.md'))
  await writeFile(join(root, 'there.md'), 'changed')
  await vi.waitFor(() => expect(events).toContain('change there.md'))
  await rename(join(root, 'there.md'), join(root, 'Notes/moved.md'))
  await vi.waitFor(() => {
    expect(events).toEqual(expect.arrayContaining(['unlink there.md', 'add Notes/moved.md']))
  })
  // An absence cannot be waited for, so it is checked after the events of later changes have come
  // in.
  expect(events.filter((event) => /state|outside|loop\//.test(event))).toEqual([])

  expect(monitor.close()).toBe(monitor.close())
  await monitor.close()
  const count = events.length
  await writeFile(join(root, 'late.md'), 'x')
  // Longer than the 60 ms of stability and the 20 ms poll together, so that a late report would
  // still be caught.
  await new Promise((resolve) => setTimeout(resolve, 200))
  expect(events.slice(count)).toEqual([])
  expect(errors).toEqual([])
})

test('a monitor closed before it is ready says that it was stopped', async () => {
  const monitor = startFileMonitor(options(), { onEvent() {}, onError() {} })
  await monitor.close()
  await expect(monitor.ready).rejects.toMatchObject({ code: 'cancelled' })
})

/** Starts whose monitors become ready, fail or never answer, as told. */
function startWith(outcomes: Promise<void>[]) {
  vi.useFakeTimers()
  const opened: number[] = []
  const retries: number[] = []
  const close = vi.fn(async () => {})
  const started = Date.now()
  const monitor = startFileMonitor(
    options(),
    { onEvent() {}, onError() {}, onRetry: (attempt) => retries.push(attempt) },
    (): StartedFileMonitor => {
      // The number of starts so far picks the outcome: the first start pushes its time and takes
      // outcomes[0].
      opened.push(Date.now() - started)
      return { ready: outcomes[opened.length - 1]!, close }
    },
  )
  return { monitor, opened, retries, close }
}

function failure(code: string) {
  const failed = Promise.reject(Object.assign(new Error(code), { code }))
  // A scripted rejection may wait through several pauses before the starter looks at it. This
  // handler keeps it from counting as unhandled until then.
  failed.catch(() => {})
  return failed
}

test('an interrupted start is tried again after a pause, twice', async () => {
  const recovered = startWith([failure('EINTR'), failure('EINTR'), Promise.resolve()])
  await vi.runAllTimersAsync()
  await recovered.monitor.ready
  // The pauses are 100 and 500 ms, so the starts fall at 0, 100 and 600. Two closes are expected,
  // one for each failed monitor; the one that became ready stays open.
  expect(recovered).toMatchObject({ opened: [0, 100, 600], retries: [1, 2] })
  expect(recovered.close).toHaveBeenCalledTimes(2)

  const lost = startWith([failure('EINTR'), failure('EINTR'), failure('EINTR')])
  await vi.runAllTimersAsync()
  await expect(lost.monitor.ready).rejects.toMatchObject({ code: 'EINTR' })

  // Another error code is not retried. With no pause begun and the deadline cleared, no timer may
  // remain.
  const refused = startWith([failure('EACCES')])
  await expect(refused.monitor.ready).rejects.toMatchObject({ code: 'EACCES' })
  expect(vi.getTimerCount()).toBe(0)
})

test('a start that never becomes ready ends after a minute', async () => {
  // The second monitor opens at 100 ms and hangs. It is still given up at 60,000 ms, because the
  // minute runs from the first start and not from each attempt.
  const { monitor, close } = startWith([failure('EINTR'), new Promise(() => {})])
  await vi.advanceTimersByTimeAsync(59_999)
  expect(close).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(1)
  await expect(monitor.ready).rejects.toThrow(/did not become ready/)
  expect(close).toHaveBeenCalledTimes(2)
})
