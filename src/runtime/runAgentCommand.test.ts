/*
 * Writes small shell scripts into a temporary folder, runs each through runAgentCommand and
 * compares the output and failure code it returns. Failures arrive in the result, so no test
 * expects a rejection.
 */
import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { runAgentCommand } from './runAgentCommand.ts'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'agent-command-'))
})
afterAll(() => rm(folder, { recursive: true }))

const limits = { timeoutMs: 60_000, maximumBytes: 1000 }

test.each([
  { name: 'answers', script: 'echo "$1"; echo note >&2', stdout: 'asked\n', stderr: 'note\n' },
  { name: 'fails', script: 'echo "{}"; exit 1', stdout: '{}\n', failure: 'provider-stopped' },
  {
    name: 'ignores SIGTERM',
    script: 'trap "" TERM; echo on; exec sleep 100',
    timeoutMs: 3000,
    stdout: 'on\n',
    failure: 'timeout',
  },
  { name: 'floods', script: 'yes', failure: 'invalid-output' },
  { name: 'must not run', script: '', mode: 0o600, failure: 'permission' },
])(
  'a program that $name',
  async ({ name, script, mode = 0o700, timeoutMs, failure, ...output }) => {
    const program = join(folder, name)
    await writeFile(program, `#!/bin/sh\n${script}\n`)
    await chmod(program, mode)
    const started = Date.now()
    const result = await runAgentCommand(program, ['asked'], {
      ...limits,
      ...(timeoutMs && { timeoutMs }),
    })
    // Rows without a failure expect undefined, which is what optional chaining makes of a null
    // failure.
    expect(result.failure?.code).toBe(failure)
    // Compares only the streams that a row names, so the flood's partial output goes unchecked.
    expect(result).toMatchObject(output)
    // Below the 60-second default limit and the script's sleep of 100 seconds, so passing shows
    // that the 3-second limit really ended it.
    expect(Date.now() - started).toBeLessThan(50_000)
  },
)

test('a program that is not there', async () => {
  expect(await runAgentCommand(join(folder, 'none'), [], limits)).toEqual({
    stdout: '',
    stderr: '',
    failure: { stage: 'runtime', code: 'not-found', count: 1 },
  })
})
