/*
 * Starts a real child process that never speaks and checks that askAgent rejects at its time limit
 * and that the process is gone afterwards. Only the timeout functions are faked, so the 40 seconds
 * pass at once while the process itself runs for real.
 */
import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { isProcessAlive } from '../../shared/node/storage/isProcessAlive.ts'
import { askAgent } from './askAgent.ts'

afterEach(() => {
  vi.useRealTimers()
})

test('an agent that never answers is ended', async () => {
  const workspacePath = await makeTestFolder()
  const executablePath = join(workspacePath, 'silentAgent.mjs')
  // The script writes its process id under another name and renames it, so the test never reads a
  // half-written file. The interval keeps it running.
  await writeFile(
    executablePath,
    `import { renameSync, writeFileSync } from 'node:fs'
    writeFileSync('pid.tmp', String(process.pid))
    renameSync('pid.tmp', 'pid')
    setInterval(() => {}, 1000)`,
  )
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const answer = askAgent({ executablePath, workspacePath }, {}, (agent) => agent.supportedModels())
  const failed = vi.fn()
  // The handler is attached before time moves on; otherwise the rejection would count as
  // unhandled.
  answer.catch(failed)
  const pidFile = join(workspacePath, 'pid')
  await vi.waitUntil(() => existsSync(pidFile))
  const pid = Number(await readFile(pidFile, 'utf8'))

  await vi.advanceTimersByTimeAsync(40_000)
  expect(failed).toHaveBeenCalledWith(new Error('Claude did not answer in time.'))
  // The process may outlive the rejection for a moment, so its end is polled.
  await vi.waitUntil(() => !isProcessAlive(pid))
})
