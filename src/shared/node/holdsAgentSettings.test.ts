/*
 * Checks on a real folder tree that settings count in the workspace and in the folders between it
 * and the home, but neither below the workspace nor in the home itself.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { holdsAgentSettings } from './holdsAgentSettings.ts'

test.each([
  { settings: 'Shared/Work/.mcp.json', holds: true },
  { settings: 'Shared/.claude/settings.json', holds: true },
  { settings: 'Shared/Work/Plans/.mcp.json', holds: false },
  // The user's own.
  { settings: '.claude/settings.json', holds: false },
])('with $settings in the home folder: $holds', async ({ settings, holds }) => {
  const home = await mkdtemp(join(tmpdir(), 'home-'))
  // homedir() reads HOME on POSIX systems, so the walk upward ends at this folder.
  vi.stubEnv('HOME', home)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await rm(home, { recursive: true })
  })
  const workspace = join(home, 'Shared/Work')
  await mkdir(workspace, { recursive: true })
  await mkdir(dirname(join(home, settings)), { recursive: true })
  await writeFile(join(home, settings), '{}')
  expect(await holdsAgentSettings(workspace)).toBe(holds)
})
