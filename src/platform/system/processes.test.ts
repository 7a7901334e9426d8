/*
 * Starts a shell that has a child of its own and expects both in the usage, beside the test's
 * process.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { processes } from './processes.ts'

test('what the application uses includes the programs that its programs have started', async () => {
  // The shell prints the pid of its sleep, and `wait` keeps it alive as the parent meanwhile.
  const shell = spawn('sh', ['-c', 'sleep 100 & echo $!; wait'])
  const [text] = await once(shell.stdout, 'data')
  onTestFinished(() => void process.kill(Number(text)))
  const usages = await processes.usage()
  const pids = usages.map(({ pid }) => pid)
  expect(pids).toEqual(expect.arrayContaining([process.pid, shell.pid, Number(text)]))
})
