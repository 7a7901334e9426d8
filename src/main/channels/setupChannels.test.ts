/*
 * Checks with a real shell on a temporary home that the set-up answers end up in the working
 * picture and that the draft is then gone. The first shell takes the direct way through
 * workspace.create; then a changed draft is saved, the shell quits, and a second one on the same
 * home must hand it over by itself.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { identity, makeHome } from '../../../test/support/makeHome.ts'
import { startWorkspaceShell } from '../../../test/support/startWorkspaceShell.ts'

/**
 * For channels that take no request; never fits whatever type they declare.
 */
const none = undefined as never

test('what the user has answered first reaches the priorities, also after a stop in between', async () => {
  const home = await makeHome()
  const workspacePath = join(home, 'Work')
  const { executiveName, tavrinName, communication, timezone } = identity
  const answers = { executiveName, tavrinName, communication, timezone, workspacePath }
  const first = await startWorkspaceShell(home)
  await first.request('setup.draft.save', { ...answers, responsibilities: 'Boats' })
  await first.request('workspace.create', { path: workspacePath, personalization: identity })
  expect(await first.request('setup.get', none)).toMatchObject({
    lifecycle: 'active',
    currentStep: 'sources',
    existingWorkspace: false,
  })
  expect(await first.request('workingPicture.get', none)).toMatchObject({
    responsibilities: 'Boats',
  })
  expect(await first.request('setup.draft.get', none)).toBeNull()

  // As if the stop had come before they were handed over.
  await first.request('setup.draft.save', { ...answers, responsibilities: 'Boats and halls' })
  await first.quit()
  const again = await startWorkspaceShell(home)
  // Polls, because no request in the test triggers or awaits the handover. The changed text shows
  // that the second draft arrived, not the first.
  await vi.waitFor(async () => {
    expect(await again.request('setup.draft.get', none)).toBeNull()
    const picture = await again.request('workingPicture.get', none)
    expect(picture).toMatchObject({ responsibilities: 'Boats and halls' })
  })
})
