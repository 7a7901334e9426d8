/*
 * Kills the built application at several moments of one repair and reads the notes from disk after
 * the next start. Two outcomes are accepted: the texts as they were, or the complete repair, which
 * is then undone so that the next round starts from the same state.
 */
import { spawnSync } from 'node:child_process'
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { builtApplication } from './support/builtApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { runApplication } from './support/runApplication.ts'

const built = builtApplication()

test('whenever the application is killed, a repair is made as a whole or not at all', async () => {
  const home = await makeHome()
  const notes = join(home, 'Harbor/vault/Notes')
  // Sorted pairs of name and text, so that two readings can be compared as a whole.
  const texts = async () => {
    const names = (await readdir(notes)).sort()
    return Promise.all(names.map(async (name) => [name, await readFile(join(notes, name), 'utf8')]))
  }
  const start = async () => {
    const application = runApplication(built.program, join(home, 'data'))
    await application.nextPage()
    return application
  }
  const kill = async ({ processes }: Awaited<ReturnType<typeof start>>) => {
    // KILL cannot be caught, so no process gets to tidy up. Waiting for all to be gone keeps the
    // next start from running beside them.
    spawnSync('kill', ['-KILL', ...processes().map(String)])
    await vi.waitFor(() => expect(processes()).toEqual([]))
  }

  let application = await start()
  await application.invoke('workspace.create', {
    path: join(home, 'Harbor'),
    personalization: identity,
  })
  for (const name of ['Launch', 'Launch (imported 1)'])
    await writeFile(join(notes, `${name}.md`), '# Launch\n\nThe launch.\n')
  for (let page = 0; page < 50; page++)
    await writeFile(join(notes, `Page ${page}.md`), `${page}: [[Launch (imported 1)]]\n`)
  // The files are written past the application, which has to notice them first: 2 copies and 50
  // pages make 52, and creating the workspace added more.
  await expect
    .poll(async () => (await application.invoke('memory.list', {})).length)
    .toBeGreaterThan(52)
  const before = await texts()

  // The last one is done by then, unless the machine is very busy.
  for (const delay of [100, 300, 600, 5000]) {
    await application.invoke('health.run', {})
    const query = { ruleIds: ['memory.content.exact-duplicate'], states: ['open' as const] }
    const { items } = await application.invoke('health.query', query)
    const repair = application.invoke('health.repair', { fingerprint: items[0]!.fingerprint })
    // The kill can make this promise reject, and unhandled it would fail the run.
    repair.catch(() => {})
    await wait(delay)
    await kill(application)

    application = await start()
    await application.invoke('workspace.current', {})
    const after = await texts()
    if (JSON.stringify(after) === JSON.stringify(before)) continue
    // A complete repair removes one copy and changes all fifty links.
    expect(after).toHaveLength(before.length - 1)
    expect(after.filter(([, text]) => text!.includes('[[Notes/Launch|'))).toHaveLength(50)
    const [last] = await application.invoke('health.repairs', {})
    await application.invoke('health.undoRepair', { receiptId: last!.receiptId })
    expect(await texts()).toEqual(before)
  }
})
