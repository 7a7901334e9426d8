/*
 * Runs the monitor on a real temporary folder, makes one change per case and waits for the
 * expected events. It then appends to a file that exists after the change and expects a plain
 * change event, which shows that watching goes on. Events gather in a set, so repeated reports
 * count once.
 */
import { appendFile, mkdir, mkdtemp, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WorkspaceFileMonitor } from './WorkspaceFileMonitor.ts'

test.each([
  {
    change: 'a file is replaced by renaming',
    async act(at: (path: string) => string) {
      await writeFile(at('Notes/new'), 'new')
      await rename(at('Notes/new'), at('Notes/a.md'))
    },
    told: ['change Notes/a.md'],
  },
  {
    change: 'a file only gets a capital letter',
    act: (at) => rename(at('Notes/a.md'), at('Notes/A.md')),
    told: ['unlink Notes/a.md', 'add Notes/A.md'],
  },
  {
    change: 'a new file is deleted at once',
    // Usually c.md is gone before the monitor looks at it, so its unlink comes without an add
    // before it.
    async act(at) {
      await writeFile(at('Notes/c.md'), 'c')
      await rm(at('Notes/c.md'))
      await writeFile(at('Notes/d.md'), 'd')
    },
    told: ['unlink Notes/c.md', 'add Notes/d.md'],
  },
  {
    change: 'a folder moves',
    // The files inside are not touched themselves: the monitor has to find them by reading the
    // folder at its new place.
    act: (at) => rename(at('Notes'), at('People/Notes')),
    told: ['unlink Notes/a.md', 'unlink Notes/Deep/b.md', 'add People/Notes/Deep/b.md'],
  },
  {
    change: 'a folder is deleted and made anew',
    async act(at) {
      await rm(at('Notes'), { recursive: true })
      await mkdir(at('Notes'))
      await writeFile(at('Notes/c.md'), 'c')
    },
    told: ['unlink Notes/a.md', 'add Notes/c.md'],
  },
  {
    change: 'another folder with the same files takes the place of one',
    // Notes/a.md exists before and after and counts as changed, while Deep/b.md has no counterpart
    // in People and is unlinked.
    async act(at) {
      await rename(at('Notes'), at('Old'))
      await rename(at('People'), at('Notes'))
    },
    told: ['change Notes/a.md', 'unlink Notes/Deep/b.md', 'add Old/a.md', 'unlink People/a.md'],
  },
] satisfies {
  change: string
  act: (at: (path: string) => string) => Promise<void>
  told: string[]
}[])('is told, and goes on to hear what follows, when $change', async ({ act, told }) => {
  // The temporary folder may lie behind a link on some systems, so the root is resolved to its
  // real path first.
  const root = await realpath(await mkdtemp(join(tmpdir(), 'monitor-')))
  onTestFinished(() => rm(root, { recursive: true, force: true }))
  const at = (path: string) => join(root, path)
  await mkdir(at('Notes/Deep'), { recursive: true })
  await mkdir(at('People'))
  for (const file of ['Notes/a.md', 'Notes/Deep/b.md', 'People/a.md'])
    await writeFile(at(file), file)

  const events = new Set<string>()
  const monitor = new WorkspaceFileMonitor(
    { root, ignoreInitial: true, ignored: [], stabilityMs: 60, settlePollMs: 20 },
    {
      onEvent: (event, path) => events.add(`${event} ${relative(root, path)}`),
      onError: (error) => events.add(String(error)),
    },
  )
  onTestFinished(() => monitor.close())
  await monitor.ready
  await act(at)
  // Further events may come too, such as those for folders, so only the presence of the expected
  // ones is checked.
  await vi.waitFor(() => expect([...events]).toEqual(expect.arrayContaining(told)))

  // In each folder that is there now.
  const last = told.at(-1)!.startsWith('unlink') ? 'Notes/a.md' : told.at(-1)!.split(' ')[1]!
  events.clear()
  // An add here would mean that the monitor had lost track of the file.
  await appendFile(at(last), ' and more')
  const news = () => [...events].filter((event) => event.endsWith(` ${last}`))
  await vi.waitFor(() => expect(news()).toEqual([`change ${last}`]))
})
