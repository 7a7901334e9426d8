/*
 * Tests turns in a folder among several processes, among many works of one process, and against
 * claim files written by hand. Those files stand for owners that are dead, replaced or still
 * choosing. A short or zero waiting time shows whether a claim counts: the lock either runs the
 * work or fails as busy.
 */
import { once } from 'node:events'
import { readdir, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { runBundled, stop } from '../../../../test/support/runBundled.ts'
import { processStart } from './processStart.ts'
import { TurnLock } from './TurnLock.ts'

const id = '0f8fad5b-d9cb-469f-a165-70867728950e'

test('processes never work at once, and one that is killed holds up nobody', async () => {
  const folder = await makeTestFolder()
  await writeFile(join(folder, 'count'), '0')
  const startCounting = (rounds: number) =>
    runBundled('test/programs/countInTurns.ts', [folder, String(rounds)])
  // Has far more rounds than it can finish, so that it is stopped in the midst of its turns.
  const victim = await startCounting(1_000_000)
  await once(victim, 'message')

  const counts: unknown[] = []
  const endings = [1, 2, 3].map(async () => {
    const counter = await startCounting(20)
    counter.on('message', (count) => counts.push(count))
    const ended = once(counter, 'disconnect')
    await once(counter, 'message')
    await stop(victim)
    await ended
  })
  await Promise.all(endings)
  expect(counts).toHaveLength(60)
  // Works that overlapped would read the same number and report it twice.
  expect(new Set(counts).size).toBe(60)
  expect(await readdir(folder)).toEqual(['count'])
})

test('a hundred works of one process need no longer than one after the other', async () => {
  const lock = openLock(await makeTestFolder(), 15_000)
  let atWork = 0
  const works = Array.from({ length: 100 }, () =>
    lock.run(async () => {
      atWork += 1
      await new Promise((resolve) => setTimeout(resolve, 1))
      // Answers the number at work before lowering it: 1 when alone, 2 or more if another had
      // begun.
      return atWork--
    }),
  )
  expect(new Set(await Promise.all(works))).toEqual(new Set([1]))
})

test.each([
  { name: 'of this process, which knows nothing of it', pid: process.pid, age: 0 },
  { name: 'from before the computer started, its number taken anew', pid: 1, age: 1e6 },
])('a claim left behind does not count: $name', async ({ pid, age }) => {
  const folder = await makeTestFolder()
  const claim = join(folder, `claim-${pid}-${id}.json`)
  await writeFile(claim, '{"ticket":1}')
  // The time is in seconds. An age of 0 leaves the claim fresh; 1e6 puts it a billion seconds
  // back, before the computer started.
  await utimes(claim, 0, Date.now() / 1000 - age * 1000)
  // Without any time to wait, a claim that counted would fail this at once as busy.
  expect(await openLock(folder, 0).run(async () => 'done')).toBe('done')
  expect(await readdir(folder)).toEqual([])
})

test.skipIf(process.platform !== 'linux')(
  'a claim left behind does not count when another process has its number by now',
  async () => {
    const folder = await makeTestFolder()
    const claim = join(folder, `claim-${process.ppid}-${id}.json`)
    // The parent process is alive, but its start differs from the one claimed, so the claim is
    // removed. With the true start, below, the same claim holds the lock.
    await writeFile(claim, '{"ticket":1,"started":"1"}')
    expect(await openLock(folder, 0).run(async () => 'done')).toBe('done')
    const started = processStart(process.ppid)
    await writeFile(claim, JSON.stringify({ ticket: 1, started }))
    await expect(openLock(folder, 50).run(async () => {})).rejects.toThrow('busy')
  },
)

// Text that can't be parsed counts as ticket 0, too. The newcomer takes 1 + 0 = 1, so the other
// claim stays before it.
test.each(['{"ticket":0}', '{"ticket"'])(
  'a live process that is still choosing, %s, is waited for until the deadline',
  async (content) => {
    const folder = await makeTestFolder()
    await writeFile(join(folder, `claim-${process.ppid}-${id}.json`), content)
    await expect(openLock(folder, 50).run(async () => {})).rejects.toThrow('busy')
    // The lock has removed its own claim on giving up, and left the live process's claim alone.
    expect(await readdir(folder)).toHaveLength(1)
  },
)

function openLock(folder: string, waitMs: number) {
  return new TurnLock(folder, {
    waitMs,
    busyError: () => new Error('busy'),
    retry: (step) => step(),
  })
}
