import { rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { defineConfig } from 'vitest/config'
import { sessionFolders } from './test/support/prepareStart.ts'

// For services that a test runs in its own process.
const home = join(tmpdir(), `tavrin-tests-${process.pid}`)
process.once('exit', () => rmSync(home, { recursive: true, force: true }))

export default defineConfig({
  test: {
    // What the user's own shell starts at a login would be ended with a test's command, and leave its
    // locks behind: the next command would wait for them.
    env: { ...sessionFolders(home), SHELL: '/bin/sh' },
    include: ['src/**/*.test.ts', 'test/**/*.test.ts'],
    setupFiles: ['test/support/patience.ts'],
    // Only something that hangs takes this long, even on a busy machine. Each step of a test has its
    // own, shorter limit.
    testTimeout: 600_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 120_000 } },
  },
})
