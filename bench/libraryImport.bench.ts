/*
 * Times the import of a folder with 1,000 text files into a fresh workspace, in its two steps of
 * inspecting and starting, and then the search for changes in the filled library. Copying, hashing
 * and syncing the same folder with shell tools is the floor of both import steps, and a bare
 * `stat` of each file is that of the search. The inspection must come first, as the import starts
 * from its id.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { LibraryCatalog } from '../src/library/catalog/LibraryCatalog.ts'
import { LibrarySourceNotes } from '../src/library/catalog/LibrarySourceNotes.ts'
import { findLibraryChanges } from '../src/library/files/findLibraryChanges.ts'
import { LibraryFileStates } from '../src/library/files/LibraryFileStates.ts'
import { LibraryImportService } from '../src/library/import/LibraryImportService.ts'
import { LibraryIntake } from '../src/library/LibraryIntake.ts'
import { inParallel } from '../src/shared/inParallel.ts'
import { defaultCommunicationStyle } from '../src/shared/records/defaultCommunicationStyle.ts'
import { createWorkspace } from '../src/workspace/createWorkspace.ts'
import { MemoryRepository } from '../src/workspace/repository/MemoryRepository.ts'
import { medianTimes, report, timeOf } from './report.ts'

const home = mkdtempSync(join(tmpdir(), 'tavrin-bench-'))
const source = join(home, 'Documents')
for (let index = 0; index < 1000; index++) {
  const folder = join(source, `Folder ${index % 30}`)
  mkdirSync(folder, { recursive: true })
  // Every file repeats its own number, so no two have the same content. `123 ` is four bytes and
  // fills 100,000; the shorter numbers below 100 give smaller files.
  writeFileSync(join(folder, `Letter ${index}.txt`), `${index} `.repeat(25_000).slice(0, 100_000))
}
const workspace = join(home, 'Work')
await createWorkspace(workspace, {
  executiveName: 'Ada',
  tavrinName: 'Tavrin',
  timezone: 'Europe/Berlin',
  communication: { ...defaultCommunicationStyle },
  storageClassification: 'local',
})
const memory = new MemoryRepository()
await memory.open(workspace)
const { manifest } = memory
const { workspaceId, sourceMemoryFolder } = manifest
const catalog = new LibraryCatalog(workspace, manifest)
const notes = new LibrarySourceNotes(memory, sourceMemoryFolder)
/**
 * Nothing is queued after the intake, so no later work on the files runs into the times.
 */
const intake = new LibraryIntake({ workspaceId, catalog, notes, enqueue() {} })
const states = new LibraryFileStates(workspace)
const imports = new LibraryImportService({
  workspace,
  manifest,
  catalog,
  notes,
  intake,
  memory,
  states,
  discoverCapabilities: async () => [],
})

const copying = await timeOf(() => {
  // Without -f, only the folder itself would be on the disk, and none of its files.
  const script = 'cp -r "$0" "$1" && find "$1" -type f -exec sha256sum {} + && sync -f "$1"'
  // After `-c` and the script, `sh` takes the next arguments as `$0` and `$1`, here the source and
  // the copy. The quotes keep paths with spaces whole, as in `Folder 3`.
  execFileSync('sh', ['-c', script, source, join(home, 'Copy')], { stdio: 'ignore' })
})
const inspecting = await timeOf(() => imports.inspect(source, 'inspection'))
const importing = await timeOf(() => imports.start('inspection'))
report('Looking through 1,000 files of 100 kB', inspecting, copying)
report('Importing them', importing, copying, 6)

const library = join(workspace, 'Library')
const paths = catalog.presentPaths()
const [finding, looking] = await medianTimes(
  10,
  () => findLibraryChanges(library, { catalog, states }),
  () => inParallel(paths, (path) => stat(join(library, path))),
)
report('What has changed in the library, at each opening', finding, looking, 3)

// The import service works with the catalog and the file states, so it is closed before them.
await imports.close()
catalog.close()
states.close()
rmSync(home, { recursive: true })
