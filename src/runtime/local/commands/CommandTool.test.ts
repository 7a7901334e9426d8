/*
 * Runs real commands through `command_execute` and looks at what they answer and which processes
 * outlive them. `open` wraps the shared helper so that a failure comes back as a plain object, and
 * tests can compare both kinds of answer alike. Files such as `stop` and `go` in the workspace
 * tell a running command when to move on.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { findProcesses } from '../../../../test/support/findProcesses.ts'
import { openLocalTools } from '../../../../test/support/openLocalTools.ts'

async function open() {
  const opened = await openLocalTools()
  const { call, workspace } = opened
  return {
    ...opened,
    /** What the command answered, or how it failed. */
    run(command: string, given: object = {}, context = {}) {
      // Puts the workspace path into the environment of the command's processes; `left` searches
      // by the same path. A test that gives its own `environment` replaces this one.
      const environment = { PLACE: workspace }
      return call('command_execute', { command, environment, ...given }, context).then(
        ({ result }) => result,
        ({ code, message }): Record<string, string> => ({ code, message }),
      )
    },
    /** What still runs of all commands. */
    left: (kind = '') => findProcesses(workspace, kind),
  }
}

test('a command gets its folder and no secrets, and answers both of its outputs', async () => {
  vi.stubEnv('OPENAI_API_KEY', 'secret')
  vi.stubEnv('OTHER', 'private')
  const { run } = await open()
  // Neither stubbed variable is on the allowed list, so both expand to nothing and only the given
  // `é` is printed. Exit code 3 is an answer, not a failure.
  expect(
    await run('echo "$OTHER$OPENAI_API_KEY$GIVEN"; pwd >&2; exit 3', {
      cwd: 'vault',
      environment: { GIVEN: 'é' },
    }),
  ).toMatchObject({
    cwd: 'vault',
    exitCode: 3,
    stdout: 'é\n',
    stderr: expect.stringMatching(/Work\/vault\n$/),
  })
  expect(await run('env', { environment: { GITHUB_TOKEN: 'a' } })).toMatchObject({
    code: 'policy-blocked',
  })
  vi.unstubAllEnvs()
})

test('a command that prints without end is cut off, and ends at its time', async () => {
  const { run, left } = await open()
  // Each line takes 3 bytes, so 300001 bytes are 100000 lines and half an `é`. 256000 isn't a
  // multiple of 3 either, and the pattern below fails if a broken character stays at the end.
  expect(await run('yes é | head -c 300001')).toMatchObject({ exitCode: 0, outputTruncated: true })
  const { stdout } = await run('yes é | head -c 300001')
  expect(Buffer.byteLength(stdout!)).toBeLessThanOrEqual(256_000)
  expect(stdout).toMatch(/^(?:é\n)+é?$/)

  expect(await run('yes', { timeoutSeconds: 1 })).toMatchObject({
    code: 'cancelled',
    message: 'The local command reached its time limit',
  })
  expect(left()).toEqual([])
})

test('what a command leaves behind goes on printing, and is not waited for', async () => {
  const { run, workspace } = await open()
  // The loop outlives its shell and keeps printing; `end` gets written only if that printing
  // hasn't killed it.
  const server = 'while [ ! -e stop ]; do echo alive; sleep 0.1; done; echo well > end'
  expect(await run(`(${server}) & echo started`)).toMatchObject({
    exitCode: 0,
    stdout: expect.stringContaining('started\n'),
  })
  await writeFile(join(workspace, 'stop'), '')
  const end = () => readFile(join(workspace, 'end'), 'utf8')
  await vi.waitFor(async () => expect(await end()).toBe('well\n'))
})

test('a stopped command leaves nothing, whatever its programs do', async () => {
  const { run, tools, left } = await open()
  // In turn: a plain program, one that ignores TERM, two that leave the process group, one of them
  // ignoring TERM too, and a shell that exits before its child.
  const commands = [
    'sleep 1000',
    "trap '' TERM; while true; do sleep 1; done",
    `setsid sleep 1000 & setsid sh -c 'trap "" TERM; sleep 1000; sleep 1000' & wait`,
    'sleep 1000 & exit 0',
  ]
  for (const command of commands) {
    const running = run(command)
    // Without this wait the cancellation could come before the command has started, and the
    // message could be another.
    await vi.waitFor(() => expect(left('sleep')).not.toEqual([]))
    const stoppedAt = performance.now()
    tools.cancelRun('run')
    expect(await running, command).toMatchObject({ message: 'The local command was stopped' })
    // Far below the 1000 seconds of the long sleeps, so those were ended and not waited for.
    expect(performance.now() - stoppedAt, command).toBeLessThan(30_000)
    expect(left(), command).toEqual([])
  }
})

test('commands wait for a slot, and that wait is part of their time', async () => {
  const { run, tools, allow, left, workspace } = await open()
  await allow({ maximumConcurrentCommands: 1 })
  const first = run('while [ ! -e go ]; do sleep 0.1; done; echo first')
  // The first command must hold the only slot before the others ask for it.
  await vi.waitFor(() => expect(left()).not.toEqual([]))
  const second = run('echo second')
  const stopped = run('echo never', {}, { runId: 'other' })
  const impatient = run('echo never', { timeoutSeconds: 1 })
  // It never got a slot, yet its one second has run out.
  expect(await impatient).toMatchObject({ message: 'The local command reached its time limit' })
  tools.cancelRun('other')
  expect(await stopped).toMatchObject({ message: 'The queued local command was stopped' })
  await writeFile(join(workspace, 'go'), '')
  expect(await first).toMatchObject({ stdout: 'first\n' })
  expect(await second).toMatchObject({ stdout: 'second\n' })
})
