/*
 * Drives the policy requests through a started shell: refused before a workspace exists, then
 * read, changed and read again. The announcements recorded in `events` show which screens are told
 * of the change.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { identity, makeHome } from '../../../test/support/makeHome.ts'
import { startWorkspaceShell } from '../../../test/support/startWorkspaceShell.ts'

test('a change of what may be done reaches the screens that show mail and meetings', async () => {
  const home = await makeHome()
  const { request, events } = await startWorkspaceShell(home)
  await expect(request('policy.get', {})).rejects.toThrow('Open a workspace first')
  await request('workspace.create', { path: join(home, 'Work'), personalization: identity })
  const policy = await request('policy.get', {})
  // Whatever was announced while the workspace was created must not count in the exact list below.
  events.length = 0
  // The whole policy goes back with one field replaced, so the roots must come out unchanged.
  const changed = await request('policy.update', { ...policy, globalPaused: true })
  expect(changed).toMatchObject({ globalPaused: true, authorizedRoots: [join(home, 'Work')] })
  expect(await request('policy.get', {})).toEqual(changed)
  // Others tell meanwhile what they found in the new workspace.
  expect(events.filter(({ channel }) => /^(calendar|email|linkedin)/.test(channel))).toEqual([
    { channel: 'calendar.changed', payload: {} },
    { channel: 'email.triage.changed', payload: {} },
    { channel: 'linkedin.changed', payload: {} },
    { channel: 'linkedin.content.changed', payload: {} },
  ])
})
