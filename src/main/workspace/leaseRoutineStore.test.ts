/*
 * Checks on a running shell that a restore lease on the open workspace holds interactive work
 * back, and that releasing it as failed gives back both the capacity and the watching.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { identity, makeHome } from '../../../test/support/makeHome.ts'
import { startWorkspaceShell } from '../../../test/support/startWorkspaceShell.ts'
import { leaseRoutineStore } from './leaseRoutineStore.ts'

test('after a restore that could not be taken back, the user can go on talking', async () => {
  const home = await makeHome()
  const { services, shell, request } = await startWorkspaceShell(home)
  const path = join(home, 'Work')
  const { workspaceId } = await request('workspace.create', { path, personalization: identity })
  const place = () =>
    services.runtime.capacity.acquireRunCapacity(
      'interactive',
      shell.aiDefaults.conversationProfile,
    )

  const lease = await leaseRoutineStore(services, workspaceId, { isRestore: true })
  expect(await place()).toBeNull()
  // Neither a commit nor a rollback: the release resumes work and starts the watchers, but leaves
  // the routines held.
  await lease.release('failed')
  expect(await place()).not.toBeNull()
  expect(await request('workspace.problems', {})).toMatchObject({ isWatched: true })
})
