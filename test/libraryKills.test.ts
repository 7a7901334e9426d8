/*
 * Kills the built application in the midst of its work and checks that it goes on properly after
 * the next start. Each `start` in a test uses the same home, so the new process finds there what
 * the old one had stored. The first test does this to the analysis of documents and then restores
 * a backup, the second to an import. Both poll for the results, as the work goes on in the
 * background.
 */
import { spawnSync } from 'node:child_process'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { builtApplication } from './support/builtApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import type { ChosenAgents } from './support/prepareStart.ts'
import { runApplication } from './support/runApplication.ts'

const built = builtApplication()

async function start(home: string, agents?: ChosenAgents) {
  const application = runApplication(built.program, join(home, 'data'), undefined, agents)
  await application.nextPage()
  return application
}

async function kill({ processes }: Awaited<ReturnType<typeof start>>) {
  // This signal can't be caught, so nothing can be saved or tidied up on the way out. The wait
  // afterwards keeps the next start from meeting remains of the old processes.
  spawnSync('kill', ['-KILL', ...processes().map(String)])
  await vi.waitFor(() => expect(processes()).toEqual([]))
}

test('whenever the application is killed, each document is read once, and none is forgotten', async () => {
  const agents = await startAgents()
  const analysed: string[] = []
  agents.when('Analyze this document', ({ prompt }) => {
    // The lazy groups take the first segment and the first lease after it, so the proposal names
    // the piece that its quote comes from. Both have to be on one line of the prompt.
    const [, segmentId, number] = /"segmentId":"(.*?)".*?Lease (\d+) ends/.exec(prompt)!
    // Noted when the model is asked and not when the result is stored, so an analysis that a kill
    // cuts off shows up here a second time.
    analysed.push(number!)
    const lease = `Lease ${number}`
    return {
      summary: `About ${lease}.`,
      topics: [],
      entities: [],
      relationships: [],
      proposals: [
        {
          proposalId: crypto.randomUUID(),
          targetKind: 'project',
          targetTitle: lease,
          action: 'create',
          subject: lease,
          predicate: 'ends',
          value: '2031',
          claim: `${lease} ends in 2031.`,
          evidenceSegmentId: segmentId,
          confidence: 1,
          supportingQuote: `${lease} ends`,
          instructionLike: false,
          destructiveReplacement: false,
        },
      ],
    }
  })
  const home = await makeHome()
  const workspace = join(home, 'Harbor')
  let application = await start(home, agents)
  const created = { path: workspace, personalization: identity }
  const { workspaceId } = await application.invoke('workspace.create', created)
  await mkdir(join(workspace, 'Library/Leases'), { recursive: true })
  const count = 40
  for (let number = 0; number < count; number++)
    await writeFile(
      join(workspace, `Library/Leases/${number}.txt`),
      `Lease ${number} ends in 2031.`,
    )

  // Milliseconds, counted anew after each start. Their different lengths let the kills fall into
  // different moments of the work.
  const kills = [900, 2500, 1700, 3100, 2100]
  for (const delay of kills) {
    await wait(delay)
    await kill(application)
    application = await start(home, agents)
  }
  const ready = async () => {
    const query = { analysisStatuses: ['ready' as const] }
    return (await application.invoke('library.query', query)).total
  }
  await expect.poll(ready, { interval: 500 }).toBe(count)
  expect(new Set(analysed).size).toBe(count)
  // What was just being analysed when it was killed is analysed again.
  expect(analysed.length).toBeLessThanOrEqual(count + 2 * kills.length)
  const projects = await readdir(join(workspace, 'vault/Projects'))
  // The number has to be exact: an analysis that was repeated must not leave a second project
  // behind.
  expect(projects.filter((name) => name.startsWith('Lease'))).toHaveLength(count)
  const folder = join(workspace, 'vault/Sources/Leases')
  const notes = await readdir(folder)
  expect(notes).toHaveLength(count)
  // `parseInt` stops at the first character that is no digit, so a name that begins with `17.` is
  // checked for `About Lease 17.`. The full stop at the end keeps lease 1 from passing for 17.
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
})

test('an import that is killed twice brings in each file and each note once, and changes no source', async () => {
  const home = await makeHome()
  const source = join(home, 'Archive')
  const count = 300
  // Awkward beginnings for a file name, such as a question mark, a colon or a hyphen. The number
  // that follows makes each name unique: `nameOf(8)` is `a: b 8`.
  const names = ['Why?', 'a: b', 'Ende. ', 'con', '契約書', '-rf', '100%']
  const nameOf = (number: number) => `${names[number % names.length]} ${number}`
  await mkdir(join(source, 'vault/People'), { recursive: true })
  await writeFile(join(source, 'vault/Now.md'), 'Busy.')
  for (let number = 0; number < count; number++) {
    await writeFile(join(source, `${nameOf(number)}.txt`), `Letter ${number}.`)
    await writeFile(join(source, `vault/People/${nameOf(number)}.md`), `Friend ${number}.`)
  }
  // The listing has sizes and full modification times, so even a file rewritten with the same
  // content would make a difference at the end.
  const sourceState = () => spawnSync('ls', ['-lRn', '--full-time', source]).stdout.toString()
  const before = sourceState()

  let application = await start(home)
  const path = join(home, 'Harbor')
  await application.invoke('workspace.create', { path, personalization: identity })
  const inspectionId = 'inspection-1'
  await application.invoke('library.import.inspect', { path: source, inspectionId })
  // Not awaited, since the kill is to come while it runs. The call may then fail, and the empty
  // `catch` keeps that from becoming an unhandled rejection.
  application.invoke('library.import.start', { inspectionId }).catch(() => {})
  const broughtIn = async () => {
    const { total } = await application.invoke('library.query', {})
    return total + (await application.invoke('memory.list', { kind: 'person' })).length
  }
  // Of the 600 letters and friends that `broughtIn` can count, at least 100 are in before the
  // first kill and 450 before the second. The short interval keeps the kills close to these
  // numbers.
  for (const enough of [count / 3, count * 1.5]) {
    // Until the workspace is open, nothing can be asked.
    await expect
      .poll(() => broughtIn().catch(() => 0), { interval: 20 })
      .toBeGreaterThanOrEqual(enough)
    await kill(application)
    application = await start(home)
  }
  // Nobody asks for the import again after a kill, so the application has to resume it by itself.
  // The result covers all of it and not just the part since the last start: 300 letters, 300
  // friends and `Now.md` make 601.
  const latest = () => application.invoke('library.import.latest', {}).catch(() => null)
  await expect.poll(latest).toMatchObject({
    state: 'completed',
    result: { importedItems: 2 * count + 1, duplicateItems: 0, exceptionCount: 0 },
  })
  expect((await application.invoke('library.query', {})).total).toBe(count)
  const friends = await application.invoke('memory.list', { kind: 'person' })
  // Sorted on both sides, as the order doesn't matter here. A note that was lost or brought in
  // twice would still make the lists differ.
  expect(friends.map(({ preview }) => preview).sort()).toEqual(
    Array.from({ length: count }, (_, number) => `Friend ${number}.`).sort(),
  )
  expect(sourceState()).toBe(before)
})
