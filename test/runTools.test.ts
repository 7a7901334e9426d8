import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import type { RunRequest } from '../src/shared/records/runRequests.ts'
import type { RunEvent } from '../src/shared/records/runs.ts'
import type { StandInAgents } from './agents/StandInAgents.ts'
import { startAgents } from './agents/startAgents.ts'
import { identity, makeHome, startWorkspaceShell } from './support/startWorkspaceShell.ts'

let agents: StandInAgents
let application: Awaited<ReturnType<typeof startWorkspaceShell>>
let workspacePath: string
let count: number

beforeEach(async () => {
  agents = await startAgents()
  const home = await makeHome()
  application = await startWorkspaceShell(home)
  application.shell.aiDefaults.runtimeExecutablePaths.openai = agents.codex
  workspacePath = join(home, 'Work')
  await application.request('workspace.create', { path: workspacePath, personalization: identity })
  count = 0
})

async function run(prompt: string, changes: Partial<RunRequest> = {}) {
  const { registry } = application.services.runtime
  const profile = defaultRunProfile('openai')
  const { events } = await registry.start({
    runId: `run-${++count}`,
    workspaceId: application.shell.workspace.requireWorkspaceId(),
    workspacePath,
    prompt,
    runConfiguration: { requested: profile, effective: profile, fallbackReason: null },
    ...changes,
  })
  const read: RunEvent[] = []
  for await (const event of events) read.push(event)
  return read
}

test('a conversation works with the memory of the open workspace', async () => {
  agents.when('remember', async (model) => {
    const note = { kind: 'note', title: 'Dinner', markdown: 'Ann eats no fish.' }
    const { documentId } = await model.use<{ documentId: string }>('memory_create', note)
    const { markdown } = await model.use<{ markdown: string }>('memory_read', { documentId })
    return `Noted: ${markdown}`
  })
  const events = await run('Please remember that Ann eats no fish.')
  expect(events.at(-1)).toMatchObject({ type: 'completed' })
  const notes = await application.request('memory.list', { kind: 'note' })
  expect(notes.map(({ title }) => title)).toContain('Dinner')
})
