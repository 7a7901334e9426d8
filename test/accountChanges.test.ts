/*
 * Kills the application and the agent's sign-in program while a sign-in is under way, completes
 * the sign-in outside, and starts the application again on the same data. One more request to sign
 * in must then be enough, without another page being opened. The test runs once for each of the
 * two providers.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { builtApplication } from './support/builtApplication.ts'
import { makeHome } from './support/makeHome.ts'
import { runApplication } from './support/runApplication.ts'

const built = builtApplication()

test.each([
  { agent: 'claude', providerId: 'anthropic' },
  { agent: 'codex', providerId: 'openai' },
] as const)(
  'after a crash in the middle of a sign-in with $agent one click is enough',
  async ({ agent, providerId }) => {
    const agents = await startAgents({ [agent]: { account: null } })
    const userData = join(await makeHome(), 'data')
    // Each start uses the same data folder and the same agents, so the second one meets whatever
    // the first left behind.
    const start = async () => {
      const application = runApplication(built.program, userData, undefined, agents)
      await application.nextPage()
      const health = async () =>
        (await application.invoke('runtime.setup.inspect', { providerId })).health.code
      return { ...application, health }
    }

    const first = await start()
    expect(await first.health()).toBe('unauthenticated')
    // The kill below cuts this call off. Without the catch, its rejection would be unhandled and
    // could fail the run.
    first.invoke('runtime.setup.authenticate', { providerId }).catch(() => {})
    const progress = () =>
      first.invoke('runtime.setup.authentication', { providerId, action: 'inspect' })
    // Waits until the sign-in has got as far as its page, so that the crash falls in the middle.
    await expect.poll(progress).toMatchObject({ canOpen: true })
    // Claude's sign-in is a program of its own, which would wait for the user for ever.
    const running = [...first.processes(built.program), ...first.processes('--claudeai')]
    spawnSync('kill', ['-KILL', ...running.map(String)])
    expect(await first.ended).toMatchObject({ signal: 'SIGKILL' })
    // The next start must not meet processes of the first.
    await expect.poll(() => first.processes()).toEqual([])

    // The page in the browser still works, and nobody knows who came through it.
    agents.signIn(agent)
    const next = await start()
    // The completed sign-in does not count by itself; the user still has to ask once.
    expect(await next.health()).toBe('unauthenticated')
    // Noted before the click and compared after it, which shows that no further link was opened.
    const opened = agents.openedLinks()
    await next.invoke('runtime.setup.authenticate', { providerId })
    expect(await next.health()).toBe('ready')
    expect(agents.openedLinks()).toEqual(opened)
  },
)
