/*
 * Checks that an opening with a saved cache reads just the files that may have changed, and still
 * shows the same content as `openAgain`. `openTwice` prepares a workspace and a saved cache; each
 * call of its `open` makes a new repository over the same cache folder, as a restart would, and
 * tells which files were read. The cache on disk stays as it is until `saveCache` is called, so a
 * test decides which opening the next one is compared with. The clock is faked and has to be moved
 * on before an opening whose reads are counted.
 */
import {
  cp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { runSerialByPath } from '../../shared/node/storage/runSerialByPath.ts'
import { WorkspaceWriteCoordinator } from '../coordination/WorkspaceWriteCoordinator.ts'
import { readManifest } from '../readManifest.ts'
import { writeManifest } from '../workspaceTemplate.ts'
import { DocumentCache } from './DocumentCache.ts'
import { MemoryRepository } from './MemoryRepository.ts'

const earlier = 'An earlier text about [[Tea]]'
/**
 * Cut from 30 characters to 29, so that the size of a file cannot tell the two texts apart. The
 * link loses its last bracket by this.
 */
const later = 'And a later one about [[Rain]]'.slice(0, earlier.length)

/** A time without fractions, which can be given to a file again to the last digit. */
const old = 1_600_000_000

/** What happens to the documents of these names while the application is closed. */
const changes: Record<string, (file: string, elsewhere: MemoryRepository) => Promise<unknown>> = {
  'Same size and old time': async (file) => {
    await writeFile(file, later)
    // Size and modification time are as before now. The change time, which `utimes` cannot set to
    // a chosen value, still moves.
    await utimes(file, old, old)
  },
  'Replaced by another file': async (file) => {
    await writeFile(`${file}.new`, later)
    await utimes(`${file}.new`, old, old)
    await rename(`${file}.new`, file)
  },
  'Clock set back': async (file) => {
    await writeFile(file, later)
    // Older than the time that the cache knows, so a check for newer files alone would miss it.
    await utimes(file, old - 1000, old - 1000)
  },
  'By another process': async (_, elsewhere) => {
    const { id, revision } = await elsewhere.readByPath('Notes/By another process.md')
    await elsewhere.patch({ documentId: id, expectedRevision: revision, markdown: later })
  },
  'Another name': (file) => rename(file, join(file, '../Renamed.md')),
  'In capitals': (file) => rename(file, join(file, '../IN CAPITALS.md')),
  'Replaced by a link': async (file) => {
    // Neither the link nor the file behind it, whose name no longer ends in `.md`, is among the
    // reads expected below.
    await rename(file, `${file}.original`)
    await symlink(`${file}.original`, file)
  },
  Deleted: (file) => rm(file),
  New: (file) => writeFile(file, later),
}

test('an opening reads the files that changed since the last one, and no others', async () => {
  // A file of the name "New" must not exist before its change creates it.
  const names = Object.keys(changes).filter((name) => name !== 'New')
  // Two of one title, of which one changes.
  const { root, memory, open, openAgain } = await openTwice([...names, 'Papers/Clock set back'])
  // It could change again within the same tick of the disk's clock.
  const latest = join(root, 'vault/Notes/Changed just before an opening.md')
  await writeFile(latest, earlier)
  // The faked clock runs ahead of the disk's, so the file has to get its time from the faked one
  // to look just changed.
  await utimes(latest, new Date(), new Date())
  await (await open()).memory.saveCache()
  for (const [name, change] of Object.entries(changes))
    await change(join(root, 'vault/Notes', `${name}.md`), memory)
  passTime()
  const reopened = await open()
  expect(reopened.read.sort()).toEqual([
    'By another process',
    'Changed just before an opening',
    'Clock set back',
    'IN CAPITALS',
    'New',
    'Renamed',
    'Replaced by another file',
    'Same size and old time',
  ])
  // Few reads alone would prove little: what came from the cache must also show the same list,
  // sources and search results.
  expect(await contentOf(reopened.memory)).toEqual(await contentOf(await openAgain()))
})

test('what else may have changed lets an opening read everything', async () => {
  const { root, open, openAgain, cacheFolder } = await openTwice(['One', 'Two'])
  const [name] = await readdir(cacheFolder)
  const file = join(cacheFolder, name!)
  // The cache holds the user's texts, so nobody but the owner of the file may read it.
  expect((await stat(file)).mode & 0o777).toBe(0o600)
  const cache = await readFile(file)
  const middle = Math.floor(cache.length / 2)
  // A copy, since `cache` itself is needed intact to undo each case.
  const damaged = Buffer.from(cache)
  // One flipped bit leaves the length as it was, so only the checksum can notice it.
  damaged[middle]! ^= 1

  const counts: Record<string, number> = {}
  const countRead = async (state: string, buildId?: string) => {
    const { memory, read } = await open(buildId)
    counts[state] = read.length
    expect(await contentOf(memory)).toEqual(await contentOf(await openAgain()))
    // Puts the intact cache back, so that each case differs from the saved state by one cause
    // only.
    await writeFile(file, cache)
  }
  await countRead('nothing')
  const { memory, read } = await open()
  // A set of objects compares by identity: equal but newly made documents would fail the check
  // below.
  const before = new Set(memory.snapshot())
  await memory.open(root)
  // Whoever derived something from a document, such as its words, need not do so again.
  expect(memory.snapshot().every((document) => before.has(document))).toBe(true)
  await memory.rebuildDerivedState()
  // `read` has been gathering since the repository was made, so a count of exactly `all` also
  // shows that the two openings before read nothing.
  counts['nothing, but everything is wanted anew'] = read.length
  // This case did not go through `countRead`, so it restores the cache itself.
  await writeFile(file, cache)
  await countRead('the application', 'another build')
  await writeFile(file, cache.subarray(0, middle))
  await countRead('the length of the cache')
  await writeFile(file, damaged)
  await countRead('a bit of the cache')

  // No document changes here, but the collections are part of the cache's first line, and another
  // first line makes all of the cache count for nothing.
  const manifest = await readManifest(root)
  const collections = manifest.collections.map((one) =>
    one.id === 'note' ? { ...one, semanticRole: 'journal' as const } : one,
  )
  await writeManifest(root, { ...manifest, collections })
  await countRead('what a folder holds')
  // With the old manifest the first line is the same again, and the restored cache counts once
  // more.
  await writeManifest(root, manifest)
  await countRead('nothing any more')

  // The copy has the same paths, texts and modification times, but consists of other files.
  await cp(root, `${root}-copy`, { recursive: true, preserveTimestamps: true })
  await rename(root, `${root}-away`)
  await rename(`${root}-copy`, root)
  passTime()
  await countRead('the whole folder')
  const all = (await openAgain()).snapshot().length
  expect(counts).toEqual({
    nothing: 0,
    'nothing, but everything is wanted anew': all,
    'the application': all,
    'the length of the cache': all,
    'a bit of the cache': all,
    'what a folder holds': all,
    'nothing any more': 0,
    'the whole folder': all,
  })
})

test('a document that names no id keeps its own after an opening that read nothing', async () => {
  const { root, open } = await openTwice(['Moved', 'Other'])
  const moved = join(root, 'vault/Notes/Moved.md')
  await writeFile(moved, later)
  passTime()
  const before = await open()
  const { id } = await before.memory.readByPath('Notes/Moved.md')
  await before.memory.saveCache()
  const indexes = join(root, '.tav/indexes')
  // The cache lies in a folder of its own and survives this.
  await rm(indexes, { recursive: true })
  const { memory, read } = await open()
  expect(read).toEqual([])
  // A quiet moment comes after each opening.
  await memory.refreshFilesystemChanges([])
  expect(await readdir(indexes)).toHaveLength(1)
  await rename(moved, join(root, 'vault/Notes/Elsewhere.md'))
  // The deletion is told first, so that the id is free when the document turns up at its new path.
  await memory.refreshFilesystemChanges([{ relativePath: 'Notes/Moved.md', type: 'deleted' }])
  await memory.refreshFilesystemChanges([{ relativePath: 'Notes/Elsewhere.md', type: 'added' }])
  // The path is new and the text names no id, so only the remembered text can lead back to the old
  // one.
  expect(memory.snapshot().find(({ path }) => path === 'Notes/Elsewhere.md')?.id).toBe(id)

  // As when the workspace's own folder comes from a backup: then its ids count again.
  const elsewhere = await open()
  await elsewhere.memory.saveCache()
  const file = join(root, '.tav/identities.json')
  // The cache still holds the old id. It was saved with another version of this file, though, so
  // ids that no text names are dropped from it and looked up anew.
  await writeFile(file, (await readFile(file, 'utf8')).replace(id, 'another-id'))
  const last = await open()
  expect(last.memory.snapshot().find(({ path }) => path === 'Notes/Elsewhere.md')?.id).toBe(
    'another-id',
  )
})

test('documents that changed places keep their ids, though nothing happened after the opening', async () => {
  const { root, open } = await openTwice(['One', 'Two'])
  const [one, two] = ['One', 'Two'].map((name) => join(root, 'vault/Notes', `${name}.md`))
  await writeFile(two!, later)
  await open()
  await writeFile(one!, later)
  // One now has the text that Two had at the last opening, so an id found by text alone could be
  // the wrong one.
  await writeFile(two!, earlier)
  const { id } = await (await open()).memory.readByPath('Notes/One.md')
  await rename(one!, join(root, 'vault/Notes/Elsewhere.md'))
  // No opening here was followed by a save of the cache or a refresh, so what is known of the ids
  // has to outlast the repository without them.
  const { memory } = await open()
  expect((await memory.readByPath('Notes/Elsewhere.md')).id).toBe(id)
})

test('an opening that begins while the cache is being saved is not taken for saved', async () => {
  const { root, open, cacheFolder } = await openTwice(['One', 'Two'])
  // Without a change the cache would be current, and `saveCache` would have nothing to do.
  await writeFile(join(root, 'vault/Notes/One.md'), later)
  passTime()
  const { memory } = await open()
  const [name] = await readdir(cacheFolder)
  let saving: Promise<void> | undefined
  // Nobody writes the file before this is over.
  await runSerialByPath(join(cacheFolder, name!), async () => {
    // Not awaited here: the save waits for its turn at the file, which this callback holds until
    // it returns, so neither would ever end.
    saving = memory.saveCache()
    await writeFile(join(root, 'vault/Notes/Two.md'), later)
    passTime()
    await memory.open(root)
  })
  await saving
  // If the first save had marked the cache as current, this one would return at once and the next
  // opening would read Two again.
  await memory.saveCache()
  expect((await open()).read).toEqual([])
})

/** A memory whose notes were opened with a cache, which the next opening can use. */
async function openTwice(names: string[]) {
  const documents = names.map((name) => [`Notes/${name}.md`, earlier])
  const { root, turns, memory, openAgain } = await openMemory(Object.fromEntries(documents))
  for (const name of names) await utimes(join(root, 'vault/Notes', `${name}.md`), old, old)
  const cacheFolder = await makeTestFolder()
  const open = async (buildId = 'build') => {
    const cache = new WatchedCache({ folder: cacheFolder, buildId })
    const writes = new WorkspaceWriteCoordinator(30_000, turns)
    const memory = new MemoryRepository({ writes, cache })
    await memory.open(root)
    return { memory, read: cache.read }
  }
  // Only `Date` is faked; timers that the code waits for go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  passTime()
  // There is no cache yet at this opening, so the save itself takes the stamps and reads the texts
  // once more.
  await (await open()).memory.saveCache()
  return { root, memory, openAgain, open, cacheFolder }
}

/** What changed just before an opening is read in any case, which would hide all other reasons. */
function passTime() {
  // `Date.now()` is the faked time here, so the steps add up: two calls move it by 8 seconds.
  vi.setSystemTime(Date.now() + 4000)
}

/** Tells the names of the documents that were read from their files. */
class WatchedCache extends DocumentCache {
  read: string[] = []

  override readAll(...given: Parameters<DocumentCache['readAll']>) {
    const [memory, idsVersion, read, onUnreadable] = given
    // Documents from the cache never pass through `read`, nor do the texts that a save reads
    // again, so neither is noted.
    const note = (file: Parameters<typeof read>[0]) => {
      // Takes off the folders and the ending: `Notes/Papers/Clock set back.md` becomes `Clock set
      // back`.
      this.read.push(file.path.replace(/^.*\/|\.md$/g, ''))
      return read(file)
    }
    return super.readAll(memory, idsVersion, note, onUnreadable)
  }
}

/** What list, map and search show. */
async function contentOf(memory: MemoryRepository) {
  // Each word stands in just one of the two texts, so a document with a stale text would be found
  // under the wrong one.
  const found = await Promise.all(
    ['earlier', 'later'].map(async (text) => (await memory.search({ text })).map(({ id }) => id)),
  )
  return { list: await memory.list(), sources: await memory.listSources(), found }
}
