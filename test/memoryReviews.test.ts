import { execFileSync } from 'node:child_process'
import { beforeAll, expect, test, vi } from 'vitest'
import { startAgents } from './agents/startAgents.ts'
import { asksForReview, judgeDocuments, setFields } from './support/judgeDocuments.ts'
import { openCheckedWorkspace } from './support/openCheckedWorkspace.ts'

beforeAll(() => {
  execFileSync(process.execPath, ['scripts/build.js'])
})

const note = (name: string, status = 'open') =>
  `---\nid: ${name.toLowerCase()}\nstatus: ${status} # since May\n---\n\n# ${name}\n\nSee [[Hub]].\n`

test('the weekly review changes what is sure, and asks the user about the rest', async () => {
  const agents = await startAgents()
  agents.when(asksForReview, ({ prompt }) =>
    judgeDocuments(prompt, (document) => {
      const operations = [setFields(document, { status: 'signed' })]
      if (document.id === 'harbor') return { operations }
      const supportingDocumentIds = ['harbor']
      const recommendation = 'The contract is filed.'
      if (document.id === 'quay')
        return { judgment: 'unresolved', recommendation, operations, supportingDocumentIds }
    }),
  )
  const { request, read, services } = await openCheckedWorkspace(
    {
      'Notes/Hub.md': '# Hub\n\n[[Harbor]] [[Quay]]\n',
      'Notes/Harbor.md': note('Harbor'),
      'Notes/Quay.md': note('Quay'),
    },
    { agents },
  )
  const review = async () => {
    const routineId = 'memory-reconcile-weekly'
    const { occurrenceId } = await request('routines.runNow', { routineId, targetIds: [] })
    const run = await vi.waitFor(
      async () => {
        const run = await request('routines.occurrence', { occurrenceId })
        expect(run?.completedAt).toBeTruthy()
        return run!
      },
      { timeout: 60_000, interval: 200 },
    )
    return { ...run, step: run.stepReceipts.find(({ stepId }) => stepId === routineId)! }
  }
  const { step, ...run } = await review()
  expect(run).toMatchObject({ state: 'completed', attention: 'decision' })
  expect(step).toMatchObject({
    outcome: 'completed',
    summary: '3 bounded judgments completed; 1 reversible changes applied; 1 require a decision.',
    verification: { status: 'verified' },
  })
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor', 'signed'))
  expect(await read('Notes/Quay.md')).toBe(note('Quay'))

  // What the same review has changed in the evidence must not stand in the way.
  const { items } = await request('routines.decisions.prepare', {})
  expect(items).toMatchObject([{ title: 'Quay', ready: true }])

  await services.memory.undo(step.mutations![0]!.undoToken!)
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor'))
  // What the user has taken back stays so, unless they choose it now.
  expect((await review()).step.mutations).toEqual([])
  expect(await read('Notes/Harbor.md')).toBe(note('Harbor'))
  const after = await request('routines.decisions.prepare', {})
  expect(after.items).toContainEqual(expect.objectContaining({ title: 'Harbor', ready: true }))
})
