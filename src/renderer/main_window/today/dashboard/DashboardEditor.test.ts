/*
 * Runs the editor against writes that the test answers by hand, so that changes can fall between a
 * request and its answer. The tests cover merged writes, failures and undoing.
 */
import { expect, test } from 'vitest'
import type { Dashboard } from '../../../../shared/records/dashboard.ts'
import {
  addDashboardPanel,
  defaultDashboard,
  removeDashboardPanel,
} from '../../../../shared/records/dashboardLayout.ts'
import { DashboardEditor } from './DashboardEditor.ts'
import { moveDashboardPanel } from './dashboardSteps.ts'

/** An editor whose writes wait until they are answered. */
function openEditor() {
  // Every write stays listed after its answer, so a test can count them and compare what was sent.
  const writes: { dashboard: Dashboard | 'reset'; answer: (failure?: string) => void }[] = []
  const lost: string[] = []
  const write = (dashboard: Dashboard | 'reset') =>
    new Promise<Dashboard>((resolve, reject) =>
      writes.push({
        dashboard,
        // The answer is a copy, as from a real store, so the editor can't rely on getting back the
        // object it sent.
        answer: (failure) =>
          failure
            ? reject(new Error(failure))
            : resolve(structuredClone(dashboard === 'reset' ? defaultDashboard() : dashboard)),
      }),
    )
  const editor = new DashboardEditor({
    save: write,
    reset: () => write('reset'),
    onStored() {},
    onLost: (failure) => lost.push(failure),
  })
  editor.follow(defaultDashboard())
  editor.customize()
  const answer = async (failure?: string) => {
    // Answers the latest write only; an earlier one must be answered before the next is made.
    writes.at(-1)!.answer(failure)
    // A timer runs after all pending promise callbacks, so the editor has taken the answer and
    // perhaps begun its next write.
    await new Promise((resolve) => setTimeout(resolve))
  }
  return { editor, writes, lost, answer }
}

const remove = (panel: string) => (dashboard: Dashboard) =>
  removeDashboardPanel(dashboard, `today-${panel}`)
const panelsOf = (dashboard: Dashboard | null) =>
  dashboard?.panels.map(({ panelType }) => panelType)

test('changes made during a write are saved together, and its answer puts none of them back', async () => {
  const { editor, writes, answer } = openEditor()
  editor.change(remove('email'), '')
  // The first write is still open, so these three only replace what is pending, and the last one
  // contains them all.
  for (const panel of ['tasks', 'up-next', 'memory-overview']) editor.change(remove(panel), '')
  await answer()
  const left = ['active-projects', 'maintenance-attention', 'value-metric']
  expect(panelsOf(editor.present)).toEqual(left)
  expect(writes).toHaveLength(2)
  expect(panelsOf(writes[1]!.dashboard as Dashboard)).toEqual(left)

  // Nor does it take back a step that isn't saved yet.
  editor.hold({ kind: 'move', instanceId: 'today-active-projects', by: 'keys' })
  const stepped = moveDashboardPanel(editor.present!, 'wide', 'today-active-projects', 'right')
  // The draft is now another object than the one sent, which is how the editor knows to leave it
  // alone when the answer comes.
  editor.showHeld(stepped)
  await answer()
  expect(editor.present).toEqual(stepped)

  // Finishing lets the held panel go and so starts the third write before it first waits; the next
  // line needs that write to be there.
  const finished = editor.finish()
  await answer()
  await finished
  expect(writes).toHaveLength(3)
  expect(editor.use.getState()).toMatchObject({ isCustomizing: false, draft: null })
  expect(editor.present).toEqual(stepped)
})

test('what could not be saved keeps the user there, until it is', async () => {
  const { editor, writes, lost, answer } = openEditor()
  editor.change(remove('email'), '')
  await answer('The disk is full.')
  // No write is open here, so this returns at once, with the failed request kept for retry().
  await editor.finish()
  expect(editor.use.getState()).toMatchObject({ isCustomizing: true, failure: 'The disk is full.' })
  editor.retry()
  await answer()
  await editor.finish()
  expect(editor.use.getState()).toMatchObject({ isCustomizing: false, failure: null })
  expect(writes[1]).toMatchObject({ dashboard: writes[0]!.dashboard })

  editor.change(remove('tasks'), '')
  // With the page closed, the failure can't be shown there and goes to onLost instead.
  editor.close()
  await answer('The disk is full.')
  expect(lost).toEqual(['The disk is full.'])
})

test('"Undo" takes back the change that it stands for, also a reset', async () => {
  const { editor, writes, answer } = openEditor()
  editor.remove(remove('email'), 'Email')
  expect(editor.use.getState().removed).toBe('Email')
  // Any later change clears the removed name, because "Undo" would now take back that change and
  // not the removal.
  editor.change((dashboard) => addDashboardPanel(dashboard, 'ai-usage'), '')
  expect(editor.use.getState().removed).toBeNull()
  // Two answers are needed: one for the removal, and one for the addition that waited behind it.
  await answer()
  await answer()
  const arranged = editor.present
  editor.reset()
  expect(writes.at(-1)!.dashboard).toBe('reset')
  await answer()
  // Undoing a reset is an ordinary save of the dashboard from before it.
  editor.undo()
  expect(writes.at(-1)!.dashboard).toEqual(arranged)
  editor.undo()
  // The draft changes at once, so this holds although the write before it has no answer yet.
  expect(panelsOf(editor.present)).not.toContain('ai-usage')
})
