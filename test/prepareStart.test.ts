/*
 * Checks that preparing a start points the agents' paths and session folders into the test's own
 * home, and that a later start keeps the agents and settings chosen before.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { SettingsStore } from '../src/main/settings/SettingsStore.ts'
import { makeHome } from './support/makeHome.ts'
import { prepareStart, sessionFolders } from './support/prepareStart.ts'

test('a start knows no AI agent but those that were chosen, and no session of this computer', async () => {
  const home = await makeHome()
  const settings = new SettingsStore(join(home, 'settings.json'))
  const chosen = () =>
    settings.read(({ claudeExecutablePath: claude, runtimeExecutablePaths }) => {
      // The path of Claude is stored in two places, which must agree at each reading.
      expect(runtimeExecutablePaths.anthropic).toBe(claude)
      return { claude, codex: runtimeExecutablePaths.openai }
    })

  const environment = prepareStart(home)
  const nothing = join(home, 'no-agent')
  expect(await chosen()).toEqual({ claude: nothing, codex: nothing })
  for (const name of ['HOME', ...Object.keys(sessionFolders(home))]) {
    expect(environment[name], name).toContain(home)
    if (name !== 'HOME') expect(process.env[name], name).toContain('tavrin-tests-')
  }

  const agents = { claude: '/stand-in/claude', codex: '/stand-in/codex' }
  prepareStart(home, { agents })
  await settings.update({ appearance: 'dark' })
  // Called without agents, this must not reset the paths to "no-agent", nor lose the appearance
  // set in between.
  prepareStart(home)
  expect(await chosen()).toEqual(agents)
  expect(await settings.read(({ appearance }) => appearance)).toBe('dark')
})
