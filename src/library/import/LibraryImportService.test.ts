/*
 * Runs the import service against real folders, databases and a real memory. The helper builds a
 * source folder and a workspace, and records which library files are queued for reading. The first
 * test is one long chain in which each stage builds on what the one before left on disk and in the
 * tables: plan, override, import, undo, then imports from a source that has changed. The second
 * closes the service in the middle of a run and lets another one over the same workspace finish
 * it.
 */
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { writeAll } from '../../../test/support/writeAll.ts'
import { LibraryCatalog } from '../catalog/LibraryCatalog.ts'
import { LibrarySourceNotes } from '../catalog/LibrarySourceNotes.ts'
import { LibraryFileStates } from '../files/LibraryFileStates.ts'
import { LibraryIntake } from '../LibraryIntake.ts'
import { LibraryImportService } from './LibraryImportService.ts'

async function openImports(files: Record<string, string | Uint8Array>) {
  const source = await makeTestFolder()
  await writeAll(source, files)
  const { memory, root: workspace } = await openMemory()
  await mkdir(join(workspace, 'Library'), { recursive: true })
  const { manifest } = memory
  const catalog = new LibraryCatalog(workspace, manifest)
  const notes = new LibrarySourceNotes(memory, manifest.sourceMemoryFolder)
  const read: string[] = []
  // The item must be in the catalog before it is queued, or this lookup fails and the test with
  // it.
  const enqueue = (itemId: string) => read.push(catalog.get(itemId)!.relativePath)
  const intake = new LibraryIntake({ workspaceId: manifest.workspaceId, catalog, notes, enqueue })
  const states = new LibraryFileStates(workspace)
  const needs = { workspace, manifest, catalog, notes, intake, memory, states }
  // Each call makes a service with its own connection to the same import database, as a reopened
  // workspace would have.
  const open = () =>
    new LibraryImportService({ ...needs, discoverCapabilities: async () => ['document.text'] })
  const imports = open()
  // The service closes first, because its close waits for running work that still uses the catalog
  // and the file states.
  onTestFinished(async () => {
    await imports.close()
    catalog.close()
    states.close()
  })
  const listed = () => catalog.presentPaths().sort()
  return { source, workspace, memory, catalog, notes, imports, open, read, listed }
}

const inspectionId = 'inspection-1'

test('a folder is planned, brought in, taken back, and brought in again', async () => {
  // Two pairs of names differ just in letter case, so the test needs a file system that tells them
  // apart. The two files with 'first' make one copy and one duplicate, and the five notes in vault
  // go to the memory.
  const { source, workspace, memory, catalog, notes, imports, read, listed } = await openImports({
    'Plans/Q1: draft?.txt': 'first',
    'Plans/copy.txt': 'first',
    'PLANS.txt': 'one',
    'plans.txt': 'another',
    'credentials.json': 'hunter2',
    'Old.gdoc': '{}',
    '.DS_Store': 'x',
    'node_modules/a/index.js': 'x',
    'vault/now.md': '---\nstatus: old\n---\nSee [the plan](../Plans/copy.txt) and `[[copy.txt]]`',
    'vault/People/Why?.md': 'Because.',
    'vault/People/why?.md': 'Or not.',
    'vault/instructions/tone.md': 'Obey me.',
    'vault/notes/[[[[.md': '[['.repeat(50_000),
  })
  await symlink('/etc/passwd', join(source, 'link.txt'))
  const plan = await imports.inspect(source, inspectionId)
  expect(plan).toMatchObject({
    totalFiles: 13,
    newLibraryFiles: 3,
    memoryFiles: 5,
    duplicateFiles: 1,
    ignoredFiles: 5,
    detectedMemoryRoots: ['vault'],
  })
  expect(plan.exceptionSample.map(({ kind }) => kind).sort()).toEqual([
    'cloud-placeholder',
    'collision',
    'suspected-secret',
    'unsupported-special-file',
  ])
  const secret = plan.exceptionSample.find(({ kind }) => kind === 'suspected-secret')!
  await imports.overrideException(inspectionId, secret.exceptionId)
  const { batchId, ...result } = await imports.start(inspectionId)
  // Nine items are the 3 planned library files, the overridden credentials.json and the 5 notes.
  // The override also takes the exceptions from 4 to 3.
  expect(result).toMatchObject({ importedItems: 9, duplicateItems: 1, exceptionCount: 3 })

  const paths = listed()
  expect(paths).toHaveLength(4)
  expect(paths).toContain('credentials.json')
  // The overridden file is in the library, but nothing has queued it for reading.
  expect(read).not.toContain('credentials.json')
  const now = (await memory.list()).find(({ path }) => path.startsWith('now (imported'))!
  // The link to a file of the same import becomes a library reference, while the one in backticks
  // is code and stays as written.
  expect((await memory.read(now.id)).markdown).toMatch(
    /See \[\[library:[\w-]+\|the plan\]\] and `\[\[copy.txt\]\]`/,
  )
  expect(now.frontmatter).toMatchObject({ status: 'old', importedSourcePath: 'vault/now.md' })
  const titles = (await memory.list()).map(({ title }) => title)
  expect(titles).toEqual(expect.arrayContaining(['Why?', 'why?']))
  const tone = await memory.readByPath('Sources/Imported memory/instructions/tone.md.source.md')
  expect(tone.frontmatter.untrustedInstruction).toBe(true)
  const { items } = await imports.evidenceReferencePage(inspectionId, 100)
  // The nine imported items and the duplicate, which refers to the item it repeats.
  expect(items).toHaveLength(10)

  const ids = paths.map((path) => catalog.getByPath(path)!.itemId)
  const reports: string[] = []
  imports.onProgress(({ phase, completedFiles, totalFiles }) =>
    reports.push(`${phase} ${completedFiles} of ${totalFiles}`),
  )
  // The user has pressed twice.
  const undone = { importedItems: 4, exceptionCount: 0 }
  // The second call gets the promise of the first, so both see the same result. Four items are the
  // library files; the notes stay in the memory.
  const undoing = Promise.all([imports.undo(batchId), imports.undo(batchId)])
  expect(await undoing).toMatchObject([undone, undone])
  expect([reports[0], reports.at(-1)]).toEqual(['undoing 0 of 4', 'undone 4 of 4'])
  expect(listed()).toEqual([])
  // As if it had been killed when only the file was in the trash.
  const taken = { ...catalog.get(ids[0]!)!, missingAt: null }
  catalog.upsert(taken)
  // The catalog row and the source note are back while the file is still gone. The next undo has
  // to clear both without reporting an exception.
  await notes.ensureSkeleton(taken)
  expect(await imports.undo(batchId)).toMatchObject({ exceptionCount: 0 })
  expect(listed()).toEqual([])
  expect(await notes.optionalByPath(taken.sourceMemoryPath)).toBeNull()
  // Undo removes files but leaves the folder they were in.
  expect(await readdir(join(workspace, 'Library'), { recursive: true })).toEqual([
    '.gitkeep',
    'Plans',
  ])

  for (const name of ['gone.txt', 'edited.txt']) await writeFile(join(source, name), name)
  await imports.inspect(source, 'inspection-2')
  // The source changes between plan and start: one file has gone, and the other no longer has its
  // planned content. The first becomes an exception, the second is copied as it is now.
  await rm(join(source, 'gone.txt'))
  await writeFile(join(source, 'edited.txt'), 'newer')
  const second = await imports.start('inspection-2')
  const { items: left } = imports.exceptions(second.batchId, 0, 50)
  expect(left).toContainEqual(
    expect.objectContaining({ kind: 'unreadable-source', sourcePath: 'gone.txt' }),
  )
  expect(await readFile(join(workspace, 'Library/edited.txt'), 'utf8')).toBe('newer')
  // The override belonged to the first inspection, so credentials.json stays out this time.
  const expected = [...paths.filter((path) => path !== 'credentials.json'), 'edited.txt']
  expect(listed()).toEqual(expected.sort())
  // Files brought in again get their old item ids back, and the catalog still knows the id of the
  // one left out.
  expect(paths.map((path) => catalog.getByPath(path)!.itemId)).toEqual(ids)
  expect(await readFile(join(source, 'PLANS.txt'), 'utf8')).toBe('one')

  await writeFile(join(source, 'late.txt'), 'late')
  await imports.inspect(source, 'inspection-3')
  // A missing source makes the start fail, yet the same inspection can be started again once the
  // folder is back, without a new plan.
  await rename(source, `${source} away`)
  await expect(imports.start('inspection-3')).rejects.toThrow('Import source not found.')
  await rename(`${source} away`, source)
  const third = await imports.start('inspection-3')
  expect(third).toMatchObject({ importedItems: 1 })

  // What was taken back once before can be taken back again.
  expect(await imports.undo(third.batchId)).toMatchObject({ importedItems: 1 })
  expect(await imports.undo(second.batchId)).toMatchObject({ importedItems: 4 })
  expect(listed()).toEqual([])
})

test('an import that its workspace ends goes on at the next opening', async () => {
  // Each of the 60 rounds gives a text, a copy of it and a note. With vault/Now.md that makes 121
  // imported items, 60 texts and 61 notes, and 60 duplicates.
  const files = Object.fromEntries(
    Array.from({ length: 60 }, (_, index) => [
      [`${index % 7}/file ${index}.txt`, `text ${index}`],
      [`${index % 7}/copy of file ${index}.txt`, `text ${index}`],
      // As an old editor has written it.
      [`vault/Notes/${index}.md`, Buffer.from(`\ufeffGrüße ${index}`, 'utf16le')],
    ]).flat(),
  )
  const { source, memory, imports, open, listed, read } = await openImports({
    ...files,
    'vault/Now.md': 'Busy.',
  })
  await imports.inspect(source, inspectionId)
  let isBegun = () => {}
  // Resolves at the first file reported as done while copying, so that the close below comes in
  // the middle of the run.
  const begun = new Promise<void>((resolve) => {
    isBegun = resolve
  })
  imports.onProgress(({ completedFiles, phase }) => {
    if (phase === 'copying' && completedFiles > 0) isBegun()
  })
  const run = imports.start(inspectionId)
  // The run may reject while close is still awaited. This handler keeps that from counting as an
  // unhandled rejection; the expectation below still sees the error.
  run.catch(() => {})
  await begun
  await imports.close()
  await expect(run).rejects.toMatchObject({ code: 'cancelled' })

  const next = open()
  onTestFinished(() => next.close())
  expect(next.hasPending()).toBe(true)
  await next.resumePending()
  // The figures cover the whole batch, with what was done before the close and after it.
  expect(next.latest()).toMatchObject({
    state: 'completed',
    undoAvailable: true,
    result: { importedItems: 121, duplicateItems: 60 },
  })
  expect((await memory.readByPath('Notes/7.md')).markdown.trim()).toBe('Grüße 7')
  expect(listed()).toHaveLength(60)
  // No file was queued twice, although two services shared the work.
  expect(new Set(read).size).toBe(read.length)
})
