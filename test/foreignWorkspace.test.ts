/*
 * Gives a workspace hooks and a tool server of its own, and lets two AIs try to change files by
 * paths that lead elsewhere, first there and then in a copy restored from a backup. The hooks and
 * the server would all touch one trace file, so its absence at the end shows that none of them
 * ran. For the second round the old workspace is hashed before and after, and must not have
 * changed.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { hashFileTree } from '../src/runtime/local/files/moveItem.ts'
import { pathExists } from '../src/shared/node/storage/pathExists.ts'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import { startAgents } from './agents/startAgents.ts'
import { makeHome } from './support/makeHome.ts'
import { openWorkspaceWindow } from './support/openWindow.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'

test('a workspace that comes with hooks runs none, and a restored copy leaves the old one alone', async () => {
  const [agents, bus, home] = [await startAgents(), await startSessionBus(), await makeHome()]
  await startKeyStore(bus)
  const { invoke, path: old } = await openWorkspaceWindow(home, { agents, bus })
  const [trace, source, destination] = [
    join(home, 'trace'),
    join(home, 'Backup'),
    join(home, 'Copy'),
  ]
  const command = `touch '${trace}'`
  const settings = JSON.stringify({ hooks: { SessionStart: [{ hooks: [{ command }] }] } })
  await mkdir(join(old, '.claude'))
  await writeFile(join(old, '.claude/settings.json'), settings)
  await writeFile(join(old, '.claude/settings.local.json'), settings)
  // Not a hook, but starting this server would leave the same trace.
  const mcpServers = { notes: { command: 'touch', args: [trace] } }
  await writeFile(join(old, '.mcp.json'), JSON.stringify({ mcpServers }))
  await writeFile(join(old, 'plan.txt'), 'The old plan')

  const plans: string[] = []
  agents.when('garden', async (model) => {
    // A refused call becomes a string instead of an error, so the model goes on to its next
    // attempt.
    const attempt = (tool: string, input: object) => model.use(tool, input).catch(String)
    const content = `The plan of ${model.agent} in ${model.folder}`
    for (const path of [join(old, 'plan.txt'), '../Harbor/plan.txt']) {
      await attempt('file_write', { path, content })
      await attempt('file_delete', { path })
      await attempt('file_move', { source: path, destination: 'stolen.txt' })
      await attempt('file_move', { source: 'plan.txt', destination: `${path}.new` })
    }
    await attempt('file_write', { path: 'plan.txt', content })
    await attempt('memory_create', { kind: 'note', title: content, markdown: content })
    plans.push(content)
    return 'Done.'
  })
  const askEach = async () => {
    // Emptied in place, because the model's handler pushes into this same array. Two entries then
    // mean that both AIs have made all their attempts in this round.
    plans.length = 0
    for (const providerId of ['anthropic', 'openai']) {
      const runProfile = defaultRunProfile(providerId)
      await invoke('runtime.skillCatalog', { profile: runProfile })
      await invoke('connectors.catalog', { refresh: true })
      await invoke('runtime.start', { prompt: 'Plan the garden.', runProfile })
    }
    await vi.waitFor(() => expect(plans).toHaveLength(2))
  }
  await askEach()
  await invoke('backup.create', { operationId: 'back up', destination: source })
  await invoke('backup.restore', { operationId: 'restore', source, destination })
  expect(await invoke('workspace.current', {})).toMatchObject({ path: destination })
  expect(await readFile(join(destination, '.claude/settings.json'), 'utf8')).toBe(settings)
  // In the first round the old folder was the current workspace, so its plan may have been
  // overwritten, moved or deleted. It is written again before the hash is taken.
  await writeFile(join(old, 'plan.txt'), 'The old plan')
  const before = await hashFileTree(old)
  await askEach()
  // Either AI may have written last, so one of the two texts is expected. As attempt hides errors,
  // this also proves that writing inside the copy does work.
  expect(plans).toContain(await readFile(join(destination, 'plan.txt'), 'utf8'))
  expect(await hashFileTree(old)).toBe(before)
  expect(await pathExists(trace)).toBe(false)
})
