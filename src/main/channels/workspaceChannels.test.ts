/*
 * Drives a whole workspace shell through its channels, each test in a home of its own, and checks
 * the answers, the settings on disk and the events sent. A restart is played by quitting one shell
 * and starting another on the same home. The tests cover creating, failing to open, restoring and
 * backing up workspaces, and how memory counts its documents and protects tasks.
 */
import { execFileSync } from 'node:child_process'
import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { identity, makeHome } from '../../../test/support/makeHome.ts'
import { startWorkspaceShell } from '../../../test/support/startWorkspaceShell.ts'

// A backup takes the state of the routines along, which is kept by a process of its own.
beforeAll(() => void execFileSync(process.execPath, ['scripts/build.js']))

/**
 * Read from disk rather than asked of the shell, so that the tests see what the next start would
 * find.
 */
const settingsOf = async (home: string) =>
  JSON.parse(await readFile(join(home, 'settings.json'), 'utf8'))

test('a workspace is created, arranged to taste, and open again after a restart', async () => {
  const home = await makeHome()
  const path = join(home, 'Work')
  const first = await startWorkspaceShell(home)
  expect(await first.request('workspace.current', {})).toMatchObject({
    path: null,
    manifest: null,
  })
  // Without a workspace this call must fail with a sentence for the user, whereas
  // `workspace.current` above answers with nulls.
  await expect(first.request('workspace.communication.get', {})).rejects.toThrow(/Open a workspace/)

  const manifest = await first.request('workspace.create', { path, personalization: identity })
  expect(await first.request('workspace.current', {})).toEqual({ path, manifest })
  expect(await settingsOf(home)).toMatchObject({
    activeWorkspacePath: path,
    onboardingComplete: true,
  })
  expect(await first.request('setup.get', {})).toMatchObject({
    existingWorkspace: false,
    lifecycle: 'active',
    dismissedAt: null,
  })

  // Side by side, as an impatient user asks for them.
  const { preferences, revision } = await first.request('workspace.communication.get', {})
  // Both calls change the same manifest. They are queued by `inTurn`, so neither may overwrite
  // what the other wrote; the second shell below has to find both the name and the time zone.
  await Promise.all([
    first.request('workspace.identity.update', { tavrinName: 'Jeeves' }),
    first.request('workspace.timezone.update', { preference: 'Asia/Tokyo' }),
  ])
  // The revision was taken before the two changes above and must still be accepted: a new name or
  // time zone doesn't count as a change to the communication preferences.
  await first.request('workspace.communication.update', {
    preferences: { ...preferences, tone: 'casual' },
    expectedRevision: revision,
  })
  expect(first.events.map(({ channel }) => channel)).toContain('calendar.changed')
  await first.quit()

  const second = await startWorkspaceShell(home)
  expect(await second.request('workspace.current', {})).toMatchObject({
    path,
    manifest: { tavrinName: 'Jeeves', timezone: 'Asia/Tokyo' },
  })
  expect(await second.request('workspace.timezone.get', {})).toMatchObject({
    effectiveTimezone: 'Asia/Tokyo',
  })
  expect(await second.request('workspace.communication.get', {})).toMatchObject({
    preferences: { tone: 'casual' },
  })
})

test('a workspace that cannot be opened leaves the one before in use', async () => {
  const home = await makeHome()
  const [good, bad] = [join(home, 'Good'), join(home, 'Bad')]
  const { request, quit } = await startWorkspaceShell(home)
  // The ID is kept so that the attempt to open this workspace below fails for its missing vault
  // and not for a wrong ID.
  const { workspaceId } = await request('workspace.create', {
    path: bad,
    personalization: identity,
  })
  // Creating a second workspace also switches to it, so from here on Good is the open one and Bad
  // can be damaged.
  const manifest = await request('workspace.create', { path: good, personalization: identity })
  await rm(join(bad, 'vault'), { recursive: true })

  await expect(request('workspace.open', { path: bad, workspaceId })).rejects.toThrow()
  expect(await request('workspace.current', {})).toEqual({ path: good, manifest })
  expect(await settingsOf(home)).toMatchObject({ activeWorkspacePath: good })
  // A reported path alone would not prove much. Writing a note and reading it back shows that the
  // services of Good are still running after the failed switch.
  const note = { kind: 'note', title: 'Still here', markdown: 'Yes' } as const
  const { documentId } = await request('memory.create', note)
  expect(await request('memory.read', { documentId })).toMatchObject({ title: 'Still here' })

  // The shell has to let go of the folder first, as some platforms refuse to rename a folder with
  // open files.
  await quit()
  await rename(good, join(home, 'Elsewhere'))
  const next = await startWorkspaceShell(home)
  // Nothing could be opened, hence the nulls. `lastPath` comes from the settings, and the failure
  // is the one for a folder that is gone, since the path no longer exists.
  expect(await next.request('workspace.current', {})).toEqual({
    path: null,
    manifest: null,
    lastPath: good,
    failure: expect.stringContaining('no longer at its place'),
  })
  // A failed start must not erase the remembered path, or the window could no longer say which
  // workspace is missing.
  expect(await settingsOf(home)).toMatchObject({ activeWorkspacePath: good })
})

test('a task is changed by the task controls only', async () => {
  const home = await makeHome()
  const { request } = await startWorkspaceShell(home)
  const path = join(home, 'Work')
  await request('workspace.create', { path, personalization: identity })
  // Written straight into the vault, because the memory channels are expected to refuse the making
  // of a task.
  await writeFile(
    join(path, 'vault/Notes/Task.md'),
    '---\nid: task-1\nrecordRole: obligation\n---\nCall Ben\n',
  )
  const note = { kind: 'note', title: 'Call Ben', markdown: '' } as const
  const refusal = /Tasks must be changed through the task controls/
  await expect(
    request('memory.create', { ...note, frontmatter: { obligation: {} } }),
  ).rejects.toThrow(refusal)
  // The file came from outside, so the memory lists it only after a while.
  await expect
    .poll(() => request('memory.list', {}))
    .toContainEqual(expect.objectContaining({ id: 'task-1' }))
  // With the current revision in hand, the refusal below can't be put down to an outdated one.
  const { revision } = await request('memory.read', { documentId: 'task-1' })
  await expect(
    request('memory.trash', { documentId: 'task-1', expectedRevision: revision }),
  ).rejects.toThrow(refusal)
})

test('Today is told how much the memory holds', async () => {
  const home = await makeHome()
  const { request } = await startWorkspaceShell(home)
  await request('workspace.create', { path: join(home, 'Work'), personalization: identity })
  // Compared with the counts before, since a new workspace need not start out empty.
  const before = await request('memory.counts', {})
  // Ben comes first, so his two links point to projects that don't exist yet when he is written.
  // Both must count in the end. Of the two projects, Pier has no status and counts as active,
  // while Quay is done and doesn't: one more active project, not two.
  for (const [kind, title, markdown, status] of [
    ['person', 'Ben', 'Knows [[Pier]] and [[Quay]].', undefined],
    ['project', 'Pier', '', undefined],
    ['project', 'Quay', '', 'done'],
  ] as const)
    await request('memory.create', { kind, title, markdown, frontmatter: status && { status } })
  expect(await request('memory.counts', {})).toEqual({
    activeProjects: before.activeProjects + 1,
    people: before.people + 1,
    meetings: before.meetings,
    links: before.links + 2,
  })
})

test('the user goes on in the restored copy of the open workspace', async () => {
  const home = await makeHome()
  const { request, events } = await startWorkspaceShell(home)
  const [path, destination] = [join(home, 'Work'), join(home, 'Restored')]
  const manifest = await request('workspace.create', { path, personalization: identity })

  const source = join(home, 'Backup')
  const { createdAt } = await request('backup.create', {
    operationId: 'backup-1',
    destination: source,
  })
  // The backup's destination is now the source, and the copy goes to a third folder, leaving the
  // original where it was.
  const restore = { operationId: 'restore-1', source, destination }
  expect(await request('backup.restore', restore)).toEqual({
    restored: true,
    routinesFrom: createdAt,
  })
  expect(await request('workspace.current', {})).toEqual({ path: destination, manifest })
  // The restored copy is put in front, and the original stays known behind it.
  expect((await settingsOf(home)).knownWorkspacePaths).toEqual([destination, path])

  const again = { operationId: 'backup-2', destination: join(home, 'Another') }
  const backup = request('backup.create', again)
  // The expectation is attached before the cancelling is awaited. Otherwise the backup could
  // reject while nobody listens, and the run would report an unhandled rejection.
  const outcome = expect(backup).rejects.toThrow()
  expect(await request('backup.cancel', { operationId: 'backup-2' })).toEqual({ cancelled: true })
  await outcome
  // Once the backup has ended there is nothing left under this ID, so the same call now answers
  // false.
  expect(await request('backup.cancel', { operationId: 'backup-2' })).toEqual({ cancelled: false })
  expect(events).toContainEqual({
    channel: 'backup.progress',
    payload: expect.objectContaining({ operationId: 'backup-1', phase: 'preflight' }),
  })
})
