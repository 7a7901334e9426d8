/*
 * Exercises LibraryService on real files in a temporary workspace, with a real catalog, real notes
 * and real file states. Nothing reads the documents here: the queue is a plain list of paths, and
 * the tests set an item's statuses to ready themselves. The tests follow a file through renames,
 * absence, return and change, and check that its identity survives and that it is queued again
 * only when there is something left to read.
 */
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import { LibrarySourceNotes } from '../catalog/LibrarySourceNotes.ts'
import { LibraryIntake } from '../LibraryIntake.ts'
import { findLibraryChanges } from './findLibraryChanges.ts'
import { LibraryFileStates } from './LibraryFileStates.ts'
import { LibraryService } from './LibraryService.ts'

async function openFiles() {
  const { memory, root: workspace } = await openMemory()
  const { manifest } = memory
  const library = join(workspace, 'Library')
  const catalog = new LibraryCatalog(workspace, manifest)
  const states = new LibraryFileStates(workspace)
  onTestFinished(() => {
    catalog.close()
    states.close()
  })
  const notes = new LibrarySourceNotes(memory, manifest.sourceMemoryFolder)
  const queued: string[] = []
  // The path is looked up when the item is queued, so an entry keeps the name the document had at
  // that moment, even if it is renamed later.
  const enqueue = (itemId: string) => queued.push(catalog.get(itemId)!.relativePath)
  const intake = new LibraryIntake({ workspaceId: manifest.workspaceId, catalog, notes, enqueue })
  const needs = { workspace, manifest, catalog, notes, intake, memory, states }
  const files = new LibraryService({ ...needs, onQueued: ({ itemId }) => enqueue(itemId) })
  const write = async (path: string, text: string) => {
    await mkdir(dirname(join(library, path)), { recursive: true })
    await writeFile(join(library, path), text)
  }
  // Plays the part of the reader. The statuses are set for the revision the catalog holds now.
  const finish = (itemId: string) => {
    const { revision } = catalog.get(itemId)!
    catalog.setStatuses(itemId, revision, { extractionStatus: 'ready', analysisStatus: 'ready' })
  }
  return { library, catalog, states, notes, files, queued, write, finish }
}

test.each(['the old name goes first', 'the new name comes first'])(
  'a renamed file stays the same document: %s',
  async (order) => {
    const { library, catalog, notes, files, queued, write, finish } = await openFiles()
    await write('a.txt', 'text')
    const item = (await files.catalogFile('a.txt'))!
    finish(item.itemId)
    await mkdir(join(library, 'New'))
    await rename(join(library, 'a.txt'), join(library, 'New/b.txt'))
    // Of thousands of files, each waits for its turn.
    const noticedAt = new Date(Date.now() - 300_000)
    // Both reports carry the same time from five minutes ago. If the service used its own clock
    // for either of them, the two would lie 300 seconds apart and no longer match as a rename.
    const steps = [
      () => files.markMissing('a.txt', { noticedAt }),
      () => files.catalogFile('New/b.txt', { noticedAt }),
    ]
    for (const step of order.startsWith('the old') ? steps : steps.reverse()) await step()
    const renamed = catalog.getByPath('New/b.txt')!
    expect(renamed).toMatchObject({ itemId: item.itemId, analysisStatus: 'ready', missingAt: null })
    expect((await notes.optionalByPath(renamed.sourceMemoryPath))?.path).toContain('New/b.txt')
    // With the new name first, the file is taken in as a second item for a while, which may queue
    // the new path. So only the old path is counted.
    expect(queued.filter((path) => path === 'a.txt')).toHaveLength(1)
    expect(catalog.presentPaths()).toEqual(['New/b.txt'])
  },
)

test('a document that is renamed before anybody has read it is still read', async () => {
  const { library, catalog, files, queued, write } = await openFiles()
  await write('a.txt', 'text')
  const { itemId } = (await files.catalogFile('a.txt'))!
  await rename(join(library, 'a.txt'), join(library, 'b.txt'))
  await files.markMissing('a.txt')
  // Forgets the first queueing, so that what is left comes from the rename alone.
  queued.length = 0
  await files.catalogFile('b.txt')
  expect(catalog.getByPath('b.txt')).toMatchObject({ itemId })
  expect(queued).toEqual(['b.txt'])
})

test('what comes back as it was keeps all that is known of it, and what has changed is read again', async () => {
  const { library, catalog, states, files, queued, write, finish } = await openFiles()
  for (const path of ['a.txt', 'b.txt']) await write(path, `text of ${path}`)
  for (const path of ['a.txt', 'b.txt']) finish((await files.catalogFile(path))!.itemId)
  const changes = () => findLibraryChanges(library, { catalog, states })
  expect(await changes()).toEqual({ gone: [], changed: [] })

  await rename(library, `${library} away`)
  expect(await changes()).toEqual({ gone: [], changed: [] })
  await rename(`${library} away`, library)
  // The file still lies there, but the catalog no longer lists it as present. That alone makes it
  // count as changed.
  await files.markMissing('a.txt')
  await write('b.txt', 'other text')
  await write('B.TXT', 'another file')
  // The third name may be listed too, so the order and any further entries are left open.
  expect(await changes()).toEqual({ gone: [], changed: expect.arrayContaining(['a.txt', 'b.txt']) })
  queued.length = 0
  for (const path of (await changes()).changed) await files.catalogFile(path)
  expect(catalog.getByPath('a.txt')).toMatchObject({ analysisStatus: 'ready', missingAt: null })
  // The new text has 10 bytes and the old one had 13, so the size gives the change away even if
  // the times were equal.
  expect(catalog.getByPath('b.txt')).toMatchObject({ size: 10, analysisStatus: 'queued' })
  expect(queued).toEqual(['b.txt'])

  await rm(join(library, 'a.txt'))
  expect((await changes()).gone).toEqual(['a.txt'])
})
