/*
 * Runs the daily memory tidy in a started workspace: with a scripted model, without any AI
 * account, and cut off by quitting halfway. The tests start the routine by request and then poll
 * its occurrence, the files or the change history until the expected state shows. Where no
 * judgments are wanted, the maintenance mode in the policy is switched to "maintain" before the
 * run. Undoing and reverting are checked through the history entries of the same occurrence.
 */
import { execFileSync } from 'node:child_process'
import { beforeAll, expect, test, vi } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { asksForJudgments, judgeFindings, patch } from './support/judgeFindings.ts'
import { makeHome } from './support/makeHome.ts'
import { openCheckedWorkspace } from './support/openCheckedWorkspace.ts'
import { startWorkspaceShell } from './support/startWorkspaceShell.ts'

beforeAll(() => {
  execFileSync(process.execPath, ['scripts/build.js'])
})

/** The text says that what the front matter calls active has ended. */
const endedNote = (name: string) =>
  `---\nstatus: active\n---\n\n# ${name}\n\n## Status\n\nThis project is closed.\n\nSee [[Hub]].\n`

test('the daily tidy repairs the memory with the AI, and each change can be undone by itself', async () => {
  const agents = await startAgents()
  // Answers each finding with the same patch, so both notes end up closed.
  agents.when(asksForJudgments, ({ prompt }) =>
    JSON.stringify(
      judgeFindings(prompt, (finding) => ({ operations: [patch(finding, { status: 'closed' })] })),
    ),
  )
  const { request, read } = await openCheckedWorkspace(
    {
      'Notes/Hub.md': '---\nid: hub\n---\n\n[[Harbor]] [[Quay]]\n',
      'Notes/Harbor.md': endedNote('Harbor'),
      'Notes/Quay.md': endedNote('Quay'),
    },
    { agents },
  )
  const { occurrenceId } = await request('routines.runNow', {
    routineId: 'memory-tidy-daily',
    targetIds: [],
  })
  await vi.waitFor(
    async () => {
      const run = await request('routines.occurrence', { occurrenceId })
      // Arrays must match in length here, so the run has exactly these two steps in this order.
      // The 2 stands for Harbor and Quay, whose text contradicts their status; Hub has no status.
      expect(run).toMatchObject({
        state: 'completed',
        message: 'Routine completed.',
        stepReceipts: [
          { stepId: 'maintenance-checkpoint', counts: { adjudicated: 2, remainingCandidates: 0 } },
          { stepId: 'trash-retention', counts: { purged: 0 } },
        ],
      })
    },
    { interval: 200 },
  )
  for (const name of ['Harbor', 'Quay']) {
    expect(await read(`Notes/${name}.md`)).toContain('status: closed')
  }
  // Fetches the list anew on each call, because an undo alters the status of entries already
  // listed.
  const changes = async () => {
    const query = { occurrenceId, stream: 'changes' as const }
    return (await request('routines.history.inspect', query)).items
  }
  const isCurrent = { title: 'Updated Notes/Harbor.md', status: 'Current' }
  // Polled because the history may show a change slightly later than the run reports its end.
  await vi.waitFor(async () => {
    expect(await changes()).toContainEqual(expect.objectContaining(isCurrent))
  })
  const { undo } = (await changes()).find(({ title }) => title === isCurrent.title)!
  await request('routines.history.undo', { token: undo! })
  expect(await read('Notes/Harbor.md')).toContain('status: active')
  // Undoing Harbor must leave Quay current. Further entries and another order are allowed.
  expect((await changes()).map(({ title, status }) => [title, status])).toEqual(
    expect.arrayContaining([
      ['Updated Notes/Harbor.md', 'No longer current'],
      ['Updated Notes/Quay.md', 'Current'],
    ]),
  )
})

test('the tidy that only repairs what is certain needs no AI', async () => {
  // With no account for either agent, nobody is signed in who could give a judgment.
  const nobody = { account: null }
  const agents = await startAgents({ claude: nobody, codex: nobody })
  const { request, files } = await openCheckedWorkspace(
    { 'Notes/Pier.md': 'Pier [[Now]]', 'Notes/Pier (1).md': 'Pier [[Now]]' },
    { agents },
  )
  // The policy is read, and sent back with only the mode replaced, so the other settings keep
  // their values.
  const { memoryMaintenance, ...policy } = await request('policy.get', {})
  await request('policy.update', {
    ...policy,
    memoryMaintenance: { ...memoryMaintenance, mode: 'maintain' },
  })
  const { occurrenceId } = await request('routines.runNow', { routineId: 'memory-tidy-daily' })
  await vi.waitFor(async () => {
    const run = await request('routines.occurrence', { occurrenceId })
    expect(run).toMatchObject({ state: 'completed' })
  })
  // Either of the two names may survive; what counts is that one of the equal notes is gone.
  expect(Object.keys(await files()).filter((path) => path.includes('Pier'))).toHaveLength(1)
})

test('without judgments of the AI, too, a tidy that was cut off is taken back at the next start', async () => {
  const agents = await startAgents()
  const home = await makeHome()
  const copies = Array.from({ length: 12 }, (_, index) => `Notes/Pier ${index} (imported 1).md`)
  // The name up to the bracket goes into the text: "Notes/Pier 3 (imported 1).md" gives "This is
  // Notes/Pier 3." Copy and original get the same text, while the twelve pairs differ from each
  // other.
  const text = (path: string) => `# Pier\n\nThis is ${path.split(' (')[0]}.\n`
  const documents = copies.flatMap((path) => [
    [path, text(path)],
    [path.replace(' (imported 1)', ''), text(path)],
  ])
  const first = await openCheckedWorkspace(Object.fromEntries(documents), { home, agents })
  const { memoryMaintenance, ...policy } = await first.request('policy.get', {})
  await first.request('policy.update', {
    ...policy,
    memoryMaintenance: { ...memoryMaintenance, mode: 'maintain' },
  })
  const { occurrenceId } = await first.request('routines.runNow', {
    routineId: 'memory-tidy-daily',
  })
  const countCopies = async () =>
    Object.keys(await first.files()).filter((path) => path.includes('(imported 1)')).length
  // Polls every 10 ms to catch the tidy at work: it quits as soon as fewer than 12 copies are
  // left.
  await expect.poll(countCopies, { interval: 10 }).toBeLessThan(copies.length)
  await first.quit()
  // If no copy were left, the tidy might have finished before quitting, and the rest would prove
  // nothing about an interruption.
  expect(await countCopies()).toBeGreaterThan(0)

  const { request } = await startWorkspaceShell(home, agents)
  await vi.waitFor(
    async () => {
      const query = { occurrenceId, stream: 'changes' as const }
      const { items } = await request('routines.history.inspect', query)
      // The set folds equal statuses into one, so each listed change must be reverted. An empty
      // list does not match either and is polled again.
      expect([...new Set(items.map(({ status }) => status))]).toEqual(['Reverted or superseded'])
    },
    { interval: 500 },
  )
})
