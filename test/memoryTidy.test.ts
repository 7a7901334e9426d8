import { execFileSync } from 'node:child_process'
import { beforeAll, expect, test, vi } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { asksForJudgments, judgeFindings, patch } from './support/judgeFindings.ts'
import { openCheckedWorkspace } from './support/openCheckedWorkspace.ts'

beforeAll(() => {
  execFileSync(process.execPath, ['scripts/build.js'])
})

/** The text says that what the front matter calls active has ended. */
const endedNote = (name: string) =>
  `---\nstatus: active\n---\n\n# ${name}\n\n## Status\n\nThis project is closed.\n\nSee [[Hub]].\n`

test('the daily tidy repairs the memory with the AI, and each change is on record', async () => {
  const agents = await startAgents()
  agents.when(asksForJudgments, ({ prompt }) =>
    JSON.stringify(
      judgeFindings(prompt, (finding) => ({ operations: [patch(finding, { status: 'closed' })] })),
    ),
  )
  const { request, read, shell } = await openCheckedWorkspace(
    {
      'Notes/Hub.md': '---\nid: hub\n---\n\n[[Harbor]] [[Quay]]\n',
      'Notes/Harbor.md': endedNote('Harbor'),
      'Notes/Quay.md': endedNote('Quay'),
    },
    { agents },
  )
  const { occurrenceId, workspaceId } = await request('routines.runNow', {
    routineId: 'memory-tidy-daily',
    targetIds: [],
  })
  await vi.waitFor(
    async () => {
      const run = await request('routines.occurrence', { occurrenceId })
      expect(run).toMatchObject({
        state: 'completed',
        message: 'Routine completed.',
        stepReceipts: [
          { stepId: 'maintenance-checkpoint', counts: { adjudicated: 2, remainingCandidates: 0 } },
          { stepId: 'trash-retention', counts: { purged: 0 } },
        ],
      })
    },
    { timeout: 60_000, interval: 200 },
  )
  for (const name of ['Harbor', 'Quay']) {
    expect(await read(`Notes/${name}.md`)).toContain('status: closed')
  }
  const { store } = shell.workspace.require('routines').client
  const [work] = await store.workForOccurrence(workspaceId, occurrenceId)
  const { id: workId, generation, revision } = work!
  const { records } = await store.effectPage({ workId, generation, revision })
  const changed = records.map(({ effect }) => [effect.afterPath, effect.phase])
  expect(changed).toContainEqual(['Notes/Harbor.md', 'committed'])
  expect(changed).toContainEqual(['Notes/Quay.md', 'committed'])
})
