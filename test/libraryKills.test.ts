import { spawnSync } from 'node:child_process'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { buildApplication } from './support/buildApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { runApplication } from './support/runApplication.ts'

let built: Awaited<ReturnType<typeof buildApplication>>
beforeAll(async () => {
  built = await buildApplication()
})
afterAll(() => built?.remove())

test('whenever the application is killed, each document is read once, and none is forgotten', async () => {
  const agents = await startAgents()
  const analysed: string[] = []
  agents.when('Analyze this document', ({ prompt }) => {
    const [, segmentId, number] = /"segmentId":"(.*?)".*?Lease (\d+) ends/.exec(prompt)!
    analysed.push(number!)
    const lease = `Lease ${number}`
    return {
      ...{ summary: `About ${lease}.`, topics: [], entities: [], relationships: [] },
      proposals: [
        {
          ...{ proposalId: crypto.randomUUID(), targetKind: 'project', targetTitle: lease },
          ...{ action: 'create', subject: lease, predicate: 'ends', value: '2031' },
          ...{ claim: `${lease} ends in 2031.`, evidenceSegmentId: segmentId, confidence: 1 },
          ...{ supportingQuote: `${lease} ends`, instructionLike: false },
          destructiveReplacement: false,
        },
      ],
    }
  })
  const home = await makeHome()
  const workspace = join(home, 'Harbor')
  const start = async () => {
    const application = runApplication(built.program, join(home, 'data'), undefined, agents)
    await application.nextPage()
    return application
  }
  const kill = async ({ processes }: Awaited<ReturnType<typeof start>>) => {
    spawnSync('kill', ['-KILL', ...processes().map(String)])
    await vi.waitFor(() => expect(processes()).toEqual([]))
  }
  let application = await start()
  const created = { path: workspace, personalization: identity }
  const { workspaceId } = await application.invoke('workspace.create', created)
  await mkdir(join(workspace, 'Library/Leases'), { recursive: true })
  const count = 40
  for (let number = 0; number < count; number++)
    await writeFile(
      join(workspace, `Library/Leases/${number}.txt`),
      `Lease ${number} ends in 2031.`,
    )

  const kills = [900, 2500, 1700, 3100, 2100]
  for (const delay of kills) {
    await wait(delay)
    await kill(application)
    application = await start()
  }
  const ready = async () => {
    const query = { analysisStatuses: ['ready' as const] }
    return (await application.invoke('library.query', query)).total
  }
  await expect.poll(ready, { timeout: 90_000, interval: 500 }).toBe(count)
  expect(new Set(analysed).size).toBe(count)
  // What was just being analysed when it was killed is analysed again.
  expect(analysed.length).toBeLessThanOrEqual(count + 2 * kills.length)
  const projects = await readdir(join(workspace, 'vault/Projects'))
  expect(projects.filter((name) => name.startsWith('Lease'))).toHaveLength(count)
  const folder = join(workspace, 'vault/Sources/Leases')
  const notes = await readdir(folder)
  expect(notes).toHaveLength(count)
  for (const name of notes)
    expect(await readFile(join(folder, name), 'utf8')).toContain(
      `About Lease ${Number.parseInt(name, 10)}.`,
    )

  // A backup brings all of it back, to be found at once.
  const [backup, destination] = [join(home, 'Backup'), join(home, 'Restored')]
  await application.invoke('backup.create', { operationId: 'b', destination: backup })
  await application.invoke('backup.restore', { operationId: 'r', source: backup, destination })
  await application.invoke('workspace.open', { path: destination, workspaceId })
  const found = await application.invoke('library.query', { text: 'lease 17' })
  expect(found.items.map(({ displayName }) => displayName)).toEqual(['17.txt'])
}, 240_000)
