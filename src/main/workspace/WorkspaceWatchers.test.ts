/*
 * Runs the application shell on a real folder, changes files there as other programs would, and
 * checks what requests answer and which events reach the window. `beforeEach` makes a new home,
 * workspace and shell; the helpers read these shared variables when they are called, so a test may
 * quit the shell and put another in its place. File changes are noticed with a delay, so most
 * results are polled with `vi.waitFor`, while a check without it demands that the answer is right
 * at once.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import { chmod, chown, cp, mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { identity, makeHome } from '../../../test/support/makeHome.ts'
import { startWorkspaceShell } from '../../../test/support/startWorkspaceShell.ts'
import type { WorkspaceEvent } from '../../shared/records/workspaceEvents.ts'

let home: string
let workspace: string
let application: Awaited<ReturnType<typeof startWorkspaceShell>>

beforeEach(async () => {
  home = await makeHome()
  workspace = join(home, 'Work')
  application = await startWorkspaceShell(home)
  await application.request('workspace.create', { path: workspace, personalization: identity })
  // Tests compare the whole history of changes, so what the creation sent must not be left in it.
  application.events.length = 0
})

const note = (name: string) => join(workspace, 'vault/Notes', name)
/**
 * Leaves out a note titled “Now”, which no test writes, so that the rest can be compared exactly.
 */
const titles = async () =>
  (await application.request('memory.list', { kind: 'note' }))
    .map(({ title }) => title)
    .filter((title) => title !== 'Now')
const workspaceEvents = () =>
  application.events.flatMap(({ channel, payload }) =>
    channel === 'workspace.event' ? [payload as WorkspaceEvent] : [],
  )
/**
 * The history of changes across all events, in order. A deletion carries only an id: removing the
 * note `plan` gives `-plan`, where a saved one gives its title.
 */
const changes = () =>
  workspaceEvents().flatMap(({ memoryChanges }) =>
    memoryChanges.map((change) =>
      change.type === 'deleted' ? `-${change.documentId}` : change.document.title,
    ),
  )

test('what an editor does reaches the index and the window', async () => {
  // The fixed id lets the deletion further down be expected as `-plan`.
  await writeFile(note('Plan.md'), '---\nid: plan\n---\n# Plan\nGrow')
  await writeFile(note('ignored.txt'), 'no Markdown')
  await mkdir(join(workspace, 'vault/.git'))
  // The name ends in `.md`, so only the monitor's ignored folders keep it out; `ignored.txt` falls
  // to the check of the ending in `MemoryWatch`.
  await writeFile(join(workspace, 'vault/.git/Ignored.md'), 'not the user’s')
  await vi.waitFor(() => expect(changes()).toEqual(['Plan']))
  expect(await titles()).toEqual(['Plan'])

  // As editors save: beside the file, then in its place.
  await writeFile(note('Plan.md~'), '---\nid: plan\n---\n# Better plan\nGrow more')
  // Has to arrive as one change: taken for a deletion and an addition, it would put `-plan`
  // between the two titles.
  await rename(note('Plan.md~'), note('Plan.md'))
  await vi.waitFor(() => expect(changes()).toEqual(['Plan', 'Better plan']))

  await rm(note('Plan.md'))
  await vi.waitFor(() => expect(changes()).toEqual(['Plan', 'Better plan', '-plan']))
  expect(await titles()).toEqual([])
})

test('the window hears of what the application saves itself, as an AI run does', async () => {
  const { request } = application
  const lease = { kind: 'note', title: 'Lease', markdown: '' } as const
  const { documentId, undoToken } = await request('memory.create', lease)
  // Expects the title once, so a save that is reported by the application and again by the watcher
  // would fail the next comparison.
  await vi.waitFor(() => expect(changes()).toEqual(['Lease']))
  await request('memory.undo', { undoToken: undoToken! })
  await vi.waitFor(() => expect(changes()).toEqual(['Lease', `-${documentId}`]))
})

test('no note is missed that comes while the workspace opens', async () => {
  await application.quit()
  application = await startWorkspaceShell(home)
  let count = 0
  // The path is built before `count++` runs: `0.md` gets the title 0, and `count` ends as the
  // number of files written.
  while (application.shell.startupOpening) await writeFile(note(`${count}.md`), `# ${count++}`)
  // With an opening that was over too soon, hardly any note would have come during it, and the
  // test would prove nothing.
  expect(count).toBeGreaterThan(10)
  await vi.waitFor(async () => expect(await titles()).toHaveLength(count))
})

test.each([1, 40])('a collection follows its folder with %i notes to a new name', async (count) => {
  for (let number = 0; number < count; number++)
    await writeFile(note(`${number}.md`), `# ${number}`)
  // Each note must be in the index first: where a moved document came from is looked up in the
  // snapshot taken at the first deletion.
  await vi.waitFor(async () => expect(await titles()).toHaveLength(count))

  await rename(join(workspace, 'vault/Notes'), join(workspace, 'vault/Papers'))
  await vi.waitFor(() =>
    expect(workspaceEvents().map(({ memoryRefresh }) => memoryRefresh)).toContain('full'),
  )
  const { manifest } = await application.request('workspace.current', {})
  expect(manifest?.folders.notes).toBe('Papers')
  expect(await titles()).toHaveLength(count)
})

test('a folder whose new name is undone at once keeps its collection', async () => {
  await writeFile(note('Plan.md'), '# Plan')
  await vi.waitFor(async () => expect(await titles()).toEqual(['Plan']))
  const folders = async () => (await application.request('workspace.current', {})).manifest?.folders
  const [notes, papers] = ['Notes', 'Papers'].map((name) => join(workspace, 'vault', name))
  await rename(notes!, papers!)
  await vi.waitFor(async () => expect((await folders())?.notes).toBe('Papers'))
  // Within the same burst, `#memoryBefore` still has the note under Notes. Only `#memoryMoved` has
  // it under Papers, which the way back starts from.
  await rename(papers!, notes!)
  await vi.waitFor(async () => expect((await folders())?.notes).toBe('Notes'))

  // On a slow computer, the memory is only read again when the folder is back already.
  const { memory } = application.services
  const open = memory.open.bind(memory)
  // Slows down one call only; later ones reach the real method again.
  const slowly = vi.spyOn(memory, 'open').mockImplementationOnce(async (...workspace) => {
    // Just longer than the 2000 ms of `burstPauseMs`. Had `#refresh` not set `#lastChangeAt` anew
    // after the move, the events of the way back would start a new burst and clear `#memoryMoved`.
    await wait(2100)
    await rename(papers!, notes!)
    return open(...workspace)
  })
  await rename(notes!, papers!)
  await vi.waitFor(() => expect(slowly).toHaveBeenCalled())
  // The manifest already names Papers while the reading still waits, so the return to Notes needs
  // a second move of the collection.
  expect((await folders())?.notes).toBe('Papers')
  await vi.waitFor(async () => expect((await folders())?.notes).toBe('Notes'))
})

test('a collection follows its folder that was renamed while nothing ran', async () => {
  await application.request('memory.create', { kind: 'note', title: 'Plan', markdown: '' })
  await application.quit()
  // No watcher sees this, so the opening itself has to find it, through `followFolders` in
  // `openMemory`.
  await rename(join(workspace, 'vault/Notes'), join(workspace, 'vault/Papers'))
  application = await startWorkspaceShell(home)
  const { manifest } = await application.request('workspace.current', {})
  expect(manifest?.folders.notes).toBe('Papers')
  expect(await titles()).toEqual(['Plan'])
})

test('a workspace opens and says so when the system can watch no more files', async () => {
  const { watch } = fs
  onTestFinished(() => {
    fs.watch = watch
    syncBuiltinESMExports()
  })
  fs.watch = () => {
    throw Object.assign(new Error('ENOSPC: no more file watchers'), { code: 'ENOSPC' })
  }
  // Named imports of `node:fs` keep the old function until the module's exports are synchronized;
  // the same holds for putting it back.
  syncBuiltinESMExports()
  await application.quit()
  await writeFile(note('Plan.md'), '# Plan')
  application = await startWorkspaceShell(home)
  await application.request('workspace.current', {})
  expect(await titles()).toEqual(['Plan'])
  const problems = { interruptedChanges: [], nameClashes: [], unreadable: [], isWatched: false }
  expect(await application.request('workspace.problems', {})).toEqual(problems)
  // The watcher fails before the memory is open, when `#missChanges` tells nobody yet;
  // `openMemory` makes up for it at its end.
  expect(application.events).toContainEqual({
    channel: 'workspace.problems.changed',
    payload: problems,
  })

  // Whoever needs the texts, as the search does, notices what nobody tells.
  await writeFile(note('Plan.md'), '# Better plan')
  const { memory } = application.services
  // Reading finds the changed text and reports it through `onUnnoticedChange`, from where it goes
  // the way of a watched change.
  await memory.readWhole(memory.snapshot())
  await vi.waitFor(async () => expect(await titles()).toEqual(['Better plan']))
})

test('a workspace that another one replaced at one go is the one that is shown', async () => {
  const elsewhere = join(home, 'Elsewhere')
  await cp(workspace, elsewhere, { recursive: true })
  await writeFile(join(elsewhere, 'vault/Notes/Plan.md'), '# Plan')
  // One shell does both renames, so the path is empty only for a moment. A look every two seconds
  // will hardly see that gap, and has to tell the folders apart.
  execFileSync('sh', ['-c', 'mv Work Old && mv Elsewhere Work'], { cwd: home })
  await vi.waitFor(async () => expect(await titles()).toEqual(['Plan']))
  // Shows that the new folder is also watched, and was not just read once.
  await writeFile(note('Later.md'), '# Later')
  await vi.waitFor(async () => expect(await titles()).toEqual(['Later', 'Plan']))
})

/** Leaves the folders for so long that the application notices what happens to their files. */
const copyAndDelete = async (from: string, to: string) => {
  await cp(from, to, { recursive: true })
  // Files go first and the folders stay, so the watcher reports deletions while the workspace
  // still seems to be there.
  execFileSync('find', [from, '!', '-type', 'd', '-delete'])
  await application.request('setup.get', {}).catch(() => {})
  await wait(1000)
  execFileSync('find', [from, '-type', 'd', '-delete'])
}
test.each([
  { how: 'moved away', move: rename },
  { how: 'deleted', move: copyAndDelete },
])('a workspace that was $how says so, and works again when it is back', async ({ move }) => {
  await application.request('memory.create', { kind: 'note', title: 'Kept', markdown: '' })
  const elsewhere = join(home, 'Elsewhere')
  await move(workspace, elsewhere)
  const create = () =>
    application.request('memory.create', { kind: 'note', title: 'New', markdown: '' })
  // Not polled: the refusal must not wait until the loss has been noticed by a timer.
  await expect(create()).rejects.toThrow(/workspace folder is no longer at its place/)
  await expect(
    application.request('workspace.identity.update', { tavrinName: 'Jeeves' }),
  ).rejects.toThrow(/workspace folder is no longer at its place/)
  await vi.waitFor(() =>
    expect(workspaceEvents()).toContainEqual(expect.objectContaining({ type: 'conflict' })),
  )
  await application.request('connectors.status', {}).catch(() => {})
  // Nothing was written where the workspace had been.
  expect(await readdir(home)).not.toContain('Work')

  // Nothing watches this place, so the note can only be found by reading the memory again on
  // return.
  await writeFile(join(elsewhere, 'vault/Notes/Away.md'), '# Written while away')
  await move(elsewhere, workspace)
  await vi.waitFor(async () => expect(await titles()).toContain('Written while away'))
  await create()
  await writeFile(note('Back.md'), '# Back')
  await vi.waitFor(async () => expect(await titles()).toContain('Back'))
  // The exact list also shows that neither the deletions nor the return lost or doubled a note.
  expect((await titles()).sort()).toEqual(['Back', 'Kept', 'New', 'Written while away'])
})

test.skipIf(process.platform === 'win32')(
  'a locked workspace can be read, and says why it cannot be changed',
  async () => {
    // A home of its own, because it may have to change owner before anything is made in it.
    home = await makeHome()
    workspace = join(home, 'Work')
    if (process.getuid?.() === 0) {
      // Nothing is locked for the system's administrator.
      await chown(home, 65_534, 65_534)
      // Only the effective user changes, so the process can take its rights back afterwards. The
      // home had to be handed over before, while it still could be.
      process.seteuid!(65_534)
      onTestFinished(() => process.seteuid!(0))
    }
    application = await startWorkspaceShell(home)
    await application.request('workspace.create', { path: workspace, personalization: identity })
    const create = (title: string) =>
      application.request('memory.create', { kind: 'note', title, markdown: '' })
    const { documentId } = await create('Kept')

    execFileSync('chmod', ['-R', 'a-w', workspace])
    // Runs even when an expectation fails, as files in a locked folder could not be removed.
    onTestFinished(() => void execFileSync('chmod', ['-R', 'u+w', workspace]))
    await expect(create('New')).rejects.toThrow(/may not change the workspace folder/)
    expect(await application.request('memory.read', { documentId })).toMatchObject({
      title: 'Kept',
    })

    execFileSync('chmod', ['-R', 'u+w', workspace])
    // Asked for while the note can still be read, since the next request for it is meant to fail.
    const { path } = await application.request('memory.read', { documentId })
    await chmod(join(workspace, 'vault', path), 0)
    const reading = application.request('memory.read', { documentId })
    await expect(reading).rejects.toThrow(/cannot use “.*kept/)
    await chmod(join(workspace, 'vault', path), 0o600)
    await create('New')
    await writeFile(note('Outside.md'), '# Outside')
    // “Kept” is still listed after it could not be read for a while, and both ways of adding notes
    // work again.
    await vi.waitFor(async () => expect(await titles()).toEqual(['Kept', 'New', 'Outside']))
  },
)
