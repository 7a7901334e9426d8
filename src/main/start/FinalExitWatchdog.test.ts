import { once } from 'node:events'
import { expect, test } from 'vitest'
import { runBundled } from '../../../test/support/runBundled.ts'

// The system's tools that the watchdog uses are the same on Linux.
test.skipIf(process.platform === 'win32')('ends a process that hangs while quitting', async () => {
  const hanging = await runBundled('test/programs/hangAtQuit.ts')
  const started = Date.now()
  const [code, signal] = await once(hanging, 'exit')
  expect({ code, signal }).toEqual({ code: null, signal: 'SIGKILL' })
  expect(Date.now() - started).toBeLessThan(60_000)
})
