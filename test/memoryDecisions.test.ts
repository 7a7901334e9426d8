import { execFileSync } from 'node:child_process'
import { beforeAll, expect, test } from 'vitest'
import { makeDecision } from './support/makeDecision.ts'
import { openCheckedWorkspace } from './support/openCheckedWorkspace.ts'

beforeAll(() => {
  execFileSync(process.execPath, ['scripts/build.js'])
})

const ids = ['harbor', 'quay', 'ferry']
const note = (id: string) => `---\nid: ${id}\nstatus: active # since May\n---\n\n# ${id}\n`

test('recommendations are applied together but for one whose memory changed, and taken back', async () => {
  const opened = await openCheckedWorkspace(
    Object.fromEntries(ids.map((id) => [`Notes/${id}.md`, note(id)])),
  )
  const { request, read, write, shell, services, events } = opened
  const { memory } = services
  const { workspaceId } = memory.manifest
  const { decisions } = shell.workspace.require('health').ports
  await decisions!.recordBatch(
    await Promise.all(ids.map((id) => makeDecision({ memory, workspaceId }, id))),
  )
  const plan = await request('routines.decisions.prepare', {})
  expect(plan.items.map(({ title }) => title).sort()).toEqual(ids.map((id) => `Close ${id}`).sort())

  const edited = `${note('quay')}Opens again in June.\n`
  await write('Notes/quay.md', edited)
  const chosen = ids.map((id) => plan.items.find(({ title }) => title.endsWith(id))!)
  const batch = {
    batchId: crypto.randomUUID(),
    workspaceId,
    decisions: chosen.map(({ decisionId, revision }) => ({ decisionId, revision })),
  }
  const { items } = await request('routines.decisions.apply', batch)
  expect(items.map(({ outcome }) => outcome)).toEqual(['applied', 'needs-review', 'applied'])
  expect(items[1]!.reason).toBe('Supporting memory changed. Review this recommendation again.')
  expect(await read('Notes/harbor.md')).toBe(note('harbor').replace('active', 'done'))
  expect(await read('Notes/quay.md')).toBe(edited)
  const progress = events.filter(({ channel }) => channel === 'routines.decisions.progress')
  expect(progress.map(({ payload }) => payload)).toMatchObject(
    [0, 1, 2, 3].map((completed) => ({ completed, total: 3 })),
  )

  const applied = items.filter(({ undoAvailable }) => undoAvailable)
  const taken = await request('routines.decisions.undo', {
    ...batch,
    decisions: applied.map(({ decisionId, revision }) => ({ decisionId, revision })),
  })
  expect(taken.items.map(({ outcome }) => outcome)).toEqual(['undone', 'undone'])
  for (const id of ['harbor', 'ferry']) expect(await read(`Notes/${id}.md`)).toBe(note(id))
})
