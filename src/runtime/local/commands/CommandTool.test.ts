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
    /** What the command answered, or how it failed, and after how many seconds. */
    async run(command: string, given: object = {}) {
      const startedAt = performance.now()
      const environment = { PLACE: workspace }
      const end = await call('command_execute', { command, environment, ...given }).then(
        ({ result }) => result,
        ({ code, message }): Record<string, string> => ({ code, message }),
      )
      return Object.assign(end, { seconds: (performance.now() - startedAt) / 1000 })
    },
    /** What still runs of all commands. */
    left: (kind = '') => findProcesses(workspace, kind),
  }
}

test('a command gets its folder and no secrets, and answers both of its outputs', async () => {
  vi.stubEnv('OPENAI_API_KEY', 'secret')
  vi.stubEnv('OTHER', 'private')
  const { run } = await open()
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
  expect(await run('yes é | head -c 300001')).toMatchObject({ exitCode: 0, outputTruncated: true })
  const { stdout } = await run('yes é | head -c 300001')
  expect(Buffer.byteLength(stdout!)).toBeLessThanOrEqual(256_000)
  expect(stdout).toMatch(/^(?:é\n)+é?$/)

  const endless = await run('yes', { timeoutSeconds: 1 })
  expect(endless).toMatchObject({
    code: 'cancelled',
    message: 'The local command reached its time limit',
  })
  expect(endless.seconds).toBeLessThan(6)
  expect(left()).toEqual([])
})

test('what a command leaves behind goes on printing, and is not waited for', async () => {
  const { run, workspace } = await open()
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
  const commands = [
    'sleep 1000',
    "trap '' TERM; while true; do sleep 1; done",
    `setsid sleep 1000 & setsid sh -c 'trap "" TERM; sleep 1000; sleep 1000' & wait`,
    'sleep 1000 & exit 0',
  ]
  for (const command of commands) {
    const running = run(command)
    await vi.waitFor(() => expect(left('sleep')).not.toEqual([]))
    tools.cancelRun('run')
    expect(await running, command).toMatchObject({ message: 'The local command was stopped' })
    expect((await running).seconds, command).toBeLessThan(8)
    expect(left(), command).toEqual([])
  }
})

test('commands wait for a slot, and that wait is part of their time', async () => {
  const { run, tools, allow, call } = await open()
  await allow({ maximumConcurrentCommands: 1 })
  const first = run('sleep 4; echo first')
  const second = run('echo second')
  const impatient = run('echo never', { timeoutSeconds: 1 })
  const context = { runId: 'other' }
  const stopped = call('command_execute', { command: 'echo never' }, context).catch(
    (failure) => failure,
  )
  await new Promise((resolve) => setTimeout(resolve, 1500))
  tools.cancelRun('other')
  expect(await stopped).toMatchObject({ message: 'The queued local command was stopped' })
  expect(await impatient).toMatchObject({ message: 'The local command reached its time limit' })
  expect(await first).toMatchObject({ stdout: 'first\n' })
  expect(await second).toMatchObject({ stdout: 'second\n' })
})
