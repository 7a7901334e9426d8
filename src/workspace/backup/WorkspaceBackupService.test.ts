/*
 * Runs full backups, memory exports and restores on real folders, SQLite databases and child
 * processes. Each test makes its own workspace through makeWorkspace, and backups and restored
 * copies go beside it into `home`, so a listing of `home` shows what a failed run left behind.
 * Trees are compared as maps from path to digest, which readTree builds. The damage cases start
 * from a good backup, alter its files, ledger or manifest, and expect one particular message,
 * which tells which check refused it. The last test alone gives the service stores for
 * conversations and routines; the others share one service without them.
 */
import { once } from 'node:events'
import { renameSync, rmSync } from 'node:fs'
import {
  copyFile,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'
import { runBundled } from '../../../test/support/runBundled.ts'
import { writeAll } from '../../../test/support/writeAll.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { BackupManifest, BackupProgress } from '../../shared/records/backups.ts'
import { checkLocation } from '../workspaceLocation.ts'
import { validateTemplate } from '../workspaceTemplate.ts'
import { conversationSnapshotEntry, routineSnapshotEntry } from './backupLayout.ts'
import type { SnapshotStores } from './snapshots.ts'
import { WorkspaceBackupService } from './WorkspaceBackupService.ts'

/**
 * Without stores, a manifest made by this service says `conversationsIncluded: false`, and a
 * backup that claims routines cannot be restored with it.
 */
const service = new WorkspaceBackupService()

test('a full backup holds all but derived files, and becomes the same workspace elsewhere', async () => {
  const { root, home, write } = await makeWorkspace()
  // A backslash is an ordinary character in file names except on Windows, where it separates
  // folders. U+2028 stands unescaped in JSON, so it would break a ledger reader that takes it for
  // the end of a line.
  const oddName = process.platform === 'win32' ? 'odd.bin' : 'AC\\DC \u2028.bin'
  // Edge cases that must survive: a file of 2.5 MB, an empty one, a text file that merely has the
  // name of a database, and cache and .tmp names outside `.tav`, where they are the user's own.
  const kept = {
    'vault/Notes/Plan.md': 'Plan',
    [`Library/${oddName}`]: Buffer.alloc(2_500_000, 'large'),
    'Library/empty.txt': '',
    'Library/no database.sqlite': 'text',
    'Library/cache/kept outside the hidden folder.tmp': 'text',
    '.tav/history/a.json': '{}',
  }
  // Near twins of the kept paths: `.tav/history/a.json` is copied while `a.json.tmp` beside it is
  // not. `.git` and `node_modules` are left out even though they lie outside `.tav`.
  const left = [
    '.tav/indexes/a.json',
    '.tav/library/Cache/a.json',
    '.tav/history/a.json.tmp',
    '.tav/conversation-backup/v1/old',
    'vault/.git/config',
    'Library/node_modules/a/index.js',
  ]
  await write({ ...kept, ...Object.fromEntries(left.map((path) => [path, 'text'])) })
  // The source already has a file under the name that the backup uses for its own manifest. The
  // new manifest must win, which the comparison with the returned one shows.
  await write({ 'backup-manifest.json': 'of an older backup' })
  // If the link were followed, the backup would hold files below `Library/link`, which readTree
  // does not find in the source. The type `junction` matters on Windows alone, where it needs no
  // special rights.
  await symlink(join(root, 'vault'), join(root, 'Library', 'link'), 'junction')
  await rm(join(root, 'vault', 'People', '.gitkeep'))
  // A fixed time that a freshly written copy would not get by itself, so finding it after the
  // restore proves that it was carried through both copies.
  const written = new Date('2029-01-01')
  await utimes(join(root, 'vault/Notes/Plan.md'), written, written)

  const [backup, restored] = [join(home, 'Backup'), join(home, 'new', 'Restored')]
  // The two destinations cover both allowed forms: the backup goes into an existing empty folder,
  // the restore to a path whose parent does not exist yet.
  await mkdir(backup)
  const manifest = await service.createFullBackup(root, backup)
  const files = await readTree(backup)
  for (const [path, content] of Object.entries(kept)) expect(files[path]).toBe(digest(content))
  // The array makes the path one key. As a plain string, its dots would be read as steps into
  // nested objects, and the check would pass for the wrong reason.
  for (const path of left) expect(files).not.toHaveProperty([path])

  // Each file is exactly what the ledger and the workspace say.
  const { 'backup-manifest.json': _, 'backup-entries.ndjson': ledger, ...entries } = files
  const source = await readTree(root)
  // A path found only in the backup compares its digest with undefined and fails. The path stands
  // in both pairs so that a failure names the file.
  for (const [path, content] of Object.entries(entries))
    expect([path, content]).toEqual([path, source[path]])
  // The count leaves out the manifest and the ledger, and `entriesHash` is the digest of the
  // ledger file as it lies on disk.
  expect(manifest).toMatchObject({
    kind: 'full-workspace',
    restorable: true,
    entryCount: Object.keys(entries).length,
    entriesHash: ledger,
    conversationsIncluded: false,
  })
  expect(JSON.parse(await readFile(join(backup, 'backup-manifest.json'), 'utf8'))).toEqual(manifest)

  await service.restoreFullBackup(backup, restored)
  // The restore writes the identities anew, so their digest may differ from the one in the backup;
  // it is enough that the file is there.
  const rebuilt = { '.tav/identities.json': expect.any(String) }
  expect(await readTree(restored)).toMatchObject({ ...entries, ...rebuilt })
  await validateTemplate(restored)
  // Otherwise all notes would be looked through for tasks again, as if they were new.
  expect((await stat(join(restored, 'vault/Notes/Plan.md'))).mtime).toEqual(written)
  // An array in toMatchObject must also agree in length. So the restored workspace has one
  // receipt, its own, and did not inherit that of the backup, which stays in the source.
  expect(await readReceipts(restored)).toMatchObject([
    { operation: 'full-workspace-restore', status: 'completed', backupId: manifest.backupId },
  ])
  expect(await readReceipts(root)).toMatchObject([{ operation: 'full-workspace-backup' }])
})

test('nobody works in a backup, unless it became a workspace long ago', async () => {
  const { root, home } = await makeWorkspace()
  const backup = join(home, 'Backup')
  await service.createFullBackup(root, backup)
  const message = expect.stringContaining('This folder is a backup')
  expect(await checkLocation(backup)).toMatchObject({ state: 'unavailable', message })
  // Indexes are left out of backups, so a fresh one has no such folder. Once it exists, the same
  // place counts as a workspace, even though the manifest is still there.
  await mkdir(join(backup, '.tav/indexes'))
  expect(await checkLocation(backup)).toMatchObject({ state: 'existing' })
})

test('a database is copied whole while another process writes it', async () => {
  const { root, home } = await makeWorkspace()
  const path = 'Library/numbers.sqlite'
  const writer = await runBundled('test/programs/writeRows.ts', [join(root, path)])
  // The backup starts after the first message of the child, so that it meets a database already in
  // use.
  await once(writer, 'message')
  const backup = join(home, 'Backup')
  await service.createFullBackup(root, backup)

  // No journal or other side file may come along: the copy has to be complete in its one file.
  expect(await readdir(join(backup, 'Library'))).toEqual(['.gitkeep', 'numbers.sqlite'])
  const copy = new Database(join(backup, path), { readonly: true })
  expect(copy.pragma('integrity_check', { simple: true })).toBe('ok')
  const count = (table: string) => copy.prepare(`SELECT count(*) FROM ${table}`).pluck().get()
  expect(count('first')).toBeGreaterThanOrEqual(5000)
  // The integrity check alone would pass a copy that caught one table later than the other. Equal
  // counts show that both come from the same moment.
  expect(count('first')).toBe(count('second'))
  copy.close()
})

test('a database whose program was killed is copied as it was before the unfinished change', async () => {
  const { root, home } = await makeWorkspace()
  const path = join(root, 'Library/killed.sqlite')
  const living = new Database(join(home, 'living.sqlite'))
  living.exec(`CREATE TABLE numbers (value); INSERT INTO numbers SELECT 1 FROM
    (WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c WHERE n < 9000) SELECT n FROM c)`)
  // So small a cache that the half of the change is in the file before its end.
  living.exec('PRAGMA cache_size = 1; BEGIN; UPDATE numbers SET value = 2')
  // Copied in the middle of the transaction, the two files are what a killed program leaves: a
  // database with part of the change in it, and the journal that can undo it.
  await copyFile(living.name, path)
  await copyFile(`${living.name}-journal`, `${path}-journal`)
  // Closing rolls the open change back in the living database only; the copies in the workspace
  // keep their unfinished state.
  living.close()

  await service.createFullBackup(root, join(home, 'Backup'))
  const folder = join(home, 'Backup', 'Library')
  expect(await readdir(folder)).toEqual(['.gitkeep', 'killed.sqlite'])
  const copy = new Database(join(folder, 'killed.sqlite'), { readonly: true })
  // A copy that ignored the journal would show the value 2 in some rows. Only the 1 from before
  // the update may be left.
  expect(copy.prepare('SELECT DISTINCT value FROM numbers').pluck().all()).toEqual([1])
  copy.close()
})

test('a locked database is waited for while the application goes on', async () => {
  const { root, home } = await makeWorkspace()
  const other = new Database(join(root, 'Library/locked.sqlite'))
  // An exclusive transaction keeps readers out too, so the row can reach the backup only after the
  // COMMIT.
  other.exec('CREATE TABLE numbers (value); BEGIN EXCLUSIVE; INSERT INTO numbers VALUES (1)')
  // Comes only if nothing stops this process.
  const unlock = setTimeout(() => other.exec('COMMIT'), 300)
  // If the backup fails early, the timer must not fire on a database that is already closed.
  onTestFinished(() => {
    clearTimeout(unlock)
    other.close()
  })
  await service.createFullBackup(root, join(home, 'Backup'))
  const copy = new Database(join(home, 'Backup/Library/locked.sqlite'), { readonly: true })
  expect(copy.prepare('SELECT value FROM numbers').pluck().all()).toEqual([1])
  copy.close()
})

test('a folder that is renamed during the copy is in the backup once, under its new name', async () => {
  const { root, home, write } = await makeWorkspace()
  // Enough files that the rename falls within the copy: some are already copied under the old
  // name, others are listed there but not yet read.
  const names = Array.from({ length: 200 }, (_, index) => `${index}.md`)
  await write(Object.fromEntries(names.map((name) => [`vault/Old/${name}`, name])))
  // The record of a change that ends before the copy does.
  const change = '.tav/transactions/change.json'
  await write({ [change]: '{}' })
  const backup = join(home, 'Backup')
  let copied = 0
  const { entryCount } = await service.createFullBackup(root, backup, {
    onProgress({ phase }) {
      // The phase is tested first, so only reports of copying are counted, and the change happens
      // once, at the hundredth. The synchronous calls finish before the service gets control back.
      if (phase !== 'copying' || ++copied !== 100) return
      renameSync(join(root, 'vault/Old'), join(root, 'vault/New'))
      rmSync(join(root, change))
    },
  })
  const files = Object.keys(await readTree(backup))
  const memories = files.filter((path) => /^vault\/(Old|New)\//.test(path))
  expect(memories.sort()).toEqual(names.map((name) => `vault/New/${name}`).sort())
  expect(files).not.toContain(change)
  // The two files not counted are the manifest and the ledger.
  expect(entryCount).toBe(files.length - 2)
  // The restore refuses a ledger that names missing files, so this also shows that no entry with
  // an old name remained.
  await service.restoreFullBackup(backup, join(home, 'Restored'))
})

test('a file that is removed meanwhile is passed over, a workspace that is gone is a failure', async () => {
  const { root, home, write } = await makeWorkspace()
  await write({ 'vault/Old/a.md': 'text', 'vault/Old/b.md': 'text' })
  const backUp = (destination: string, afterListing: () => void) =>
    service.createFullBackup(root, join(home, destination), {
      // The preflight report carries the expected totals, so it comes after the files were listed
      // and before the first is copied.
      onProgress: ({ phase }) => phase === 'preflight' && afterListing(),
    })
  await backUp('Backup', () => rmSync(join(root, 'vault/Old'), { recursive: true }))
  expect(await readdir(join(home, 'Backup', 'vault'))).not.toContain('Old')

  // One vanished folder is normal in a workspace in use. If the root itself vanishes, passing over
  // each file would give an empty backup that looks like a good one.
  await expect(backUp('None', () => renameSync(root, `${root} moved`))).rejects.toThrow('ENOENT')
  expect(await readdir(home)).toEqual(['Backup', 'Work moved', 'turns'])
})

test('an export holds the memories and where the library came from, and is never restored', async () => {
  const { root, home, write } = await makeWorkspace()
  await write({ 'vault/Notes/Plan.md': 'Plan', 'Library/a.txt': 'text', '.tav/library/a': '' })
  const catalog = new Database(join(root, '.tav/library/catalog.sqlite'))
  // The rows go in as 2, then 1, and are expected back as 1, then 2. A date in `missing_at`
  // becomes `sourceMissing: true`, and a NULL provenance becomes an empty list.
  catalog.exec(`CREATE TABLE library_items (item_id, relative_path, content_hash, revision,
    source_memory_path, missing_at, provenance_json);
    INSERT INTO library_items VALUES ('2', 'b.txt', 'h', 'r', 'Sources/b.md', '2030-01-01', NULL),
      ('1', 'a.txt', 'h', 'r', 'Sources/a.md', NULL, '[{"kind":"import"}]')`)
  catalog.close()

  const target = join(home, 'Export')
  const manifest = await service.createMemoryExport(root, target)
  const files = await readTree(target)
  // The prefix drops both the manifest and the ledger, which are not entries.
  const entries = Object.keys(files).filter((path) => !path.startsWith('backup-'))
  expect(manifest).toMatchObject({ restorable: false, unresolvedLibraryReferences: 1 })
  expect(manifest.entryCount).toBe(entries.length)
  // `Library/a.txt` itself stays behind; the export tells of it only through the provenance file.
  expect(entries.filter((path) => !path.startsWith('vault/'))).toEqual(['library-provenance.json'])
  expect(files['vault/Notes/Plan.md']).toBe(digest('Plan'))
  expect(JSON.parse(await readFile(join(target, 'library-provenance.json'), 'utf8'))).toEqual([
    {
      itemId: '1',
      relativePath: 'a.txt',
      contentHash: 'h',
      revision: 'r',
      sourceMemoryPath: 'Sources/a.md',
      sourceMissing: false,
      provenance: [{ kind: 'import' }],
    },
    {
      itemId: '2',
      relativePath: 'b.txt',
      contentHash: 'h',
      revision: 'r',
      sourceMemoryPath: 'Sources/b.md',
      sourceMissing: true,
      provenance: [],
    },
  ])
  // The export has a manifest and a ledger too, so it is the kind of backup that makes the restore
  // refuse it.
  await expect(service.restoreFullBackup(target, join(home, 'Restored'))).rejects.toThrow(
    'Only a version-3 full workspace backup can be restored.',
  )
})

test('tells whether a synchronized folder can be written, and leaves nothing in it', async () => {
  const { home, write } = await makeWorkspace()
  // Paths are taken from the workspace root, so `..` puts this folder beside it in `home`.
  await write({ '../synced/a.txt': 'text' })
  const folder = join(home, 'synced')
  expect(await service.validateMaterializedFolder(folder)).toEqual({
    readable: true,
    writable: true,
    renameAtomic: true,
    detail: 'Read, write, and rename probes completed.',
  })
  // The probes write and rename files of their own, and these must be gone again.
  expect(await readdir(folder)).toEqual(['a.txt'])
  expect(await service.validateMaterializedFolder(join(home, 'none'))).toMatchObject({
    readable: false,
    writable: false,
    renameAtomic: false,
    detail: expect.stringContaining('ENOENT'),
  })
})

const plan = 'vault/Notes/Plan.md'
const ledgerFile = 'backup-entries.ndjson'

test.each<{ name: string; damage: (backup: string) => Promise<unknown>; message: string }>([
  {
    name: 'a changed byte',
    // `plan` and `Plan` are both four bytes long, so the size still fits and only the checksum can
    // tell them apart.
    damage: (backup) => writeFile(join(backup, plan), 'plan'),
    message: `Backup checksum mismatch: ${plan}`,
  },
  {
    name: 'a missing file',
    // The ledger stays as it was and still names the file.
    damage: (backup) => rm(join(backup, plan)),
    message: 'The backup references a missing entry.',
  },
  {
    name: 'a link in place of a file',
    // The link points to a place inside the backup, so this case is about links as such, not about
    // leaving the folder.
    damage: async (backup) => {
      await rm(join(backup, plan))
      await symlink(join(backup, 'CLAUDE.md'), join(backup, plan))
    },
    message: 'Backup entries must be regular files.',
  },
  {
    name: 'a folder that leads outside',
    // The files keep their names and bytes and can still be read through the junction. Only the
    // resolved path shows that they now lie beside the backup.
    damage: async (backup) => {
      const outside = join(dirname(backup), 'outside')
      await rename(dirname(join(backup, plan)), outside)
      await symlink(outside, dirname(join(backup, plan)), 'junction')
    },
    message: 'A backup entry resolves outside the backup folder.',
  },
  ...[
    { path: '../outside.md', message: 'The backup contains an invalid path.' },
    { path: 'vault\\..\\..\\outside.md', message: 'The backup contains an invalid path.' },
    { path: '/outside.md', message: 'Backup paths must be relative.' },
  ].map(({ path, message }) => ({
    name: `an entry ${path}`,
    // Both paths are replaced in their JSON form, quotes included, so that backslashes are escaped
    // as the ledger needs them and the line still parses.
    damage: (backup: string) =>
      rewriteLedger(backup, (text) => text.replace(JSON.stringify(plan), JSON.stringify(path))),
    message,
  })),
  {
    name: 'the manifest of another version',
    // The version alone decides here, as the manifest has no other field.
    damage: (backup) => writeFile(join(backup, 'backup-manifest.json'), '{"formatVersion": 2}'),
    message: 'Only a version-3 full workspace backup can be restored.',
  },
  {
    name: 'a ledger without a line',
    damage: async (backup) => {
      // Written directly and not through rewriteLedger, because here the old checksum has to stay
      // and no longer fit.
      const lines = (await readFile(join(backup, ledgerFile), 'utf8')).split('\n')
      await writeFile(join(backup, ledgerFile), lines.slice(1).join('\n'))
    },
    message: 'The backup entry ledger checksum is invalid.',
  },
  {
    name: 'other totals',
    // The ledger and its checksum remain right, so the refusal comes from adding up the entries.
    damage: (backup) => changeManifest(backup, { totalBytes: 1 }),
    message: 'The backup entry ledger does not match its declared totals.',
  },
  {
    name: 'more than fits',
    // One entry claims 2 ** 42 bytes, about 4.4 TB. The totals are changed to agree with it, or
    // their own check would refuse the backup. No file `huge` exists, which shows that space is
    // checked before the entries are looked up.
    damage: async (backup) => {
      const entry = { path: 'huge', size: 2 ** 42, sha256: sha256Hex('') }
      await rewriteLedger(backup, () => JSON.stringify(entry))
      await changeManifest(backup, { entryCount: 1, totalBytes: entry.size })
    },
    message: 'The restore destination does not have enough free space.',
  },
  {
    name: 'the files of another workspace',
    // All files still match the ledger; just the link between the manifest and the identity of the
    // workspace is broken.
    damage: (backup) => changeManifest(backup, { workspaceIdentityHash: sha256Hex('another') }),
    message: 'The restored workspace identity does not match the backup.',
  },
  {
    name: 'routines that nobody can restore',
    // This service has no store for routines. It has to refuse, since going on would lose them
    // without a word.
    damage: (backup) => changeManifest(backup, { routinesIncluded: true }),
    message:
      'Routine storage is unavailable. Restore cannot finish without preserving recovery state.',
  },
])('a backup with $name is refused, and nothing is written', async ({ damage, message }) => {
  const { root, home, write } = await makeWorkspace()
  await write({ [plan]: 'Plan' })
  const backup = join(home, 'Backup')
  await service.createFullBackup(root, backup)
  await damage(backup)
  // Taken after the damage and over all of `home`, so the comparison covers the workspace, the
  // damaged backup and anything a failed restore might leave beside them.
  const before = await readTree(home)
  await expect(service.restoreFullBackup(backup, join(home, 'Restored'))).rejects.toThrow(message)
  expect(await readTree(home)).toEqual(before)
})

test('refuses a destination that would lose or swallow files', async () => {
  const { root, home, write } = await makeWorkspace()
  const full = join(home, 'full')
  await write({ '../full/a.txt': 'text' })
  const backup = (destination: string) => service.createFullBackup(root, destination)
  await expect(backup(full)).rejects.toThrow('Destination must be new or empty.')
  // The workspace itself, a folder inside it and the folder around it: in each case the source and
  // the copy would contain one another.
  for (const place of [root, join(root, 'new', 'Backup'), home])
    await expect(backup(place)).rejects.toThrow('must be separate folders')
  // No folder can have such a name.
  const impossible = join(home, 'long'.repeat(60))
  await expect(backup(impossible)).rejects.toThrow('Tavrin cannot use this folder.')

  await write({ 'Library/huge.bin': '' })
  // This sets the size without writing content, so where the file system keeps sparse files it
  // takes up almost no room, while the listing still counts about 4.4 TB.
  await truncate(join(root, 'Library/huge.bin'), 2 ** 42)
  // The folder exists and is empty, so it passes the earlier check and the missing space is what
  // refuses it. It also stays there afterwards.
  await mkdir(join(home, 'empty'))
  await expect(backup(join(home, 'empty'))).rejects.toThrow(
    'The backup destination does not have enough free space.',
  )
  expect(await readdir(home)).toEqual(['Work', 'empty', 'full', 'turns'])
})

test('two memories that would be one file on other computers make no backup', async () => {
  const { root, home, write } = await makeWorkspace()
  // Needs a file system that tells upper from lower case; elsewhere the second write would replace
  // the first file and there would be no conflict.
  await write({ 'vault/Notes/Plan.md': 'One', 'vault/Notes/plan.md': 'Two' })
  await expect(service.createFullBackup(root, join(home, 'Backup'))).rejects.toMatchObject({
    code: 'conflict',
    detail: { paths: expect.arrayContaining(['vault/Notes/Plan.md', 'vault/Notes/plan.md']) },
  })
  expect(await readdir(home)).toEqual(['Work', 'turns'])
})

test.each(['copying', 'validating'])(
  'a backup that is killed while %s counts for nothing',
  async (phase) => {
    const { root, home } = await makeWorkspace()
    const backup = join(home, 'Backup')
    const child = await runBundled('test/programs/killedBackup.ts', [root, backup, phase])
    // A null code with a signal means that the child did not end by itself. SIGKILL cannot be
    // caught, so none of its clean-up ran.
    expect(await once(child, 'exit')).toEqual([null, 'SIGKILL'])

    const names = await readdir(home)
    // The copy grows in a hidden folder beside the destination, named after it and the staging
    // label. That is why `Backup` itself does not exist yet.
    const left = names.find((name) => name.startsWith('.Backup.backing-up-'))!
    expect(names).not.toContain('Backup')
    await expect(service.restoreFullBackup(join(home, left), join(home, 'New'))).rejects.toThrow(
      'Only a version-3 full workspace backup can be restored.',
    )
    // The remains of the killed run must not stand in the way of a new backup to the same place.
    await service.createFullBackup(root, backup)
    await service.restoreFullBackup(backup, join(home, 'New'))
  },
)

test('a cancelled backup or restore leaves nothing behind', async () => {
  const { root, home } = await makeWorkspace()
  const backup = join(home, 'Backup')
  // Gives options that abort the run from within its own report of the given phase. A signal stays
  // aborted, so each run needs a new set.
  const cancelAt = (phase: BackupProgress['phase']) => {
    const stop = new AbortController()
    const phases: string[] = []
    const onProgress = (progress: { phase: string }) => {
      // One report comes for each copied file; only changes of phase are kept, which gives a short
      // list to compare.
      if (phases.at(-1) !== progress.phase) phases.push(progress.phase)
      if (progress.phase === phase) stop.abort()
    }
    return { phases, signal: stop.signal, onProgress }
  }
  const first = cancelAt('copying')
  await expect(service.createFullBackup(root, backup, first)).rejects.toMatchObject({
    code: 'cancelled',
    message: 'Backup cancelled; no destination was published.',
  })
  // `validating` is missing, so the run stopped during the copy, and the caller still got a last
  // report.
  expect(first.phases).toEqual(['preflight', 'copying', 'cancelled'])
  // A cancelled run publishes nothing but is still written down in the source workspace.
  expect(await readReceipts(root)).toMatchObject([{ status: 'cancelled' }])
  expect(await readdir(home)).toEqual(['Work', 'turns'])

  await service.createFullBackup(root, backup)
  const second = cancelAt('copying')
  await expect(service.restoreFullBackup(backup, join(home, 'New'), second)).rejects.toThrow(
    'Restore cancelled; no destination was published.',
  )
  expect(await readdir(home)).toEqual(['Backup', 'Work', 'turns'])
})

test('conversations and routines go along, and are put back when the restore fails', async () => {
  const { root, home } = await makeWorkspace()
  const backup = join(home, 'Backup')
  // Both stores write into one list, because the order between them is what is tested.
  const events: string[] = []
  const stores: Required<SnapshotStores> = {
    conversations: {
      async writeSnapshot(_, path) {
        await writeFile(path, 'two conversations')
        return { conversationCount: 2 }
      },
      async restoreSnapshot(_, path) {
        events.push(await readFile(path, 'utf8'))
        // The conversations offer a rollback but no commit, while the routines below need one of
        // the two to end their restore.
        return { conversationCount: 2, rollback: async () => void events.push('put back') }
      },
    },
    routines: {
      writeSnapshot: (_, path) => writeFile(path, 'routines'),
      async restoreSnapshot(_, path) {
        events.push(await readFile(path, 'utf8'))
        return {
          commit: async () => void events.push('routines kept'),
          rollback: async () => void events.push('routines put back'),
        }
      },
    },
  }
  const full = new WorkspaceBackupService(stores)
  expect(await full.createFullBackup(root, backup)).toMatchObject({
    conversationCount: 2,
    conversationsIncluded: true,
    routinesIncluded: true,
  })

  const restored = join(home, 'Restored')
  await full.restoreFullBackup(backup, restored)
  // The routines are kept only after the conversations are in as well. `splice(0)` also empties
  // the list for the second restore.
  expect(events.splice(0)).toEqual(['routines', 'two conversations', 'routines kept'])
  const files = Object.keys(await readTree(restored))
  // The snapshots travel as entries of the backup but belong to the stores, so the restored
  // workspace must not keep them as files.
  expect(files).not.toContain(routineSnapshotEntry)
  expect(files).not.toContain(conversationSnapshotEntry)

  // The store reports 2 restored conversations, the manifest now says 3. This comes to light after
  // both stores were changed, so both have to be put back, the last one first.
  await changeManifest(backup, { conversationCount: 3 })
  await expect(full.restoreFullBackup(backup, join(home, 'Again'))).rejects.toThrow(
    'The conversation count does not match the backup manifest.',
  )
  expect(events).toEqual(['routines', 'two conversations', 'put back', 'routines put back'])
  expect(await readdir(home)).toEqual(['Backup', 'Restored', 'Work', 'turns'])
})

/**
 * `home` is the parent of the workspace, and `write` takes paths relative to the workspace.
 */
async function makeWorkspace() {
  const { root } = await openMemory()
  const write = (files: Parameters<typeof writeAll>[1]) => writeAll(root, files)
  return { root, home: dirname(root), write }
}

/** The digest of every file below the folder. */
async function readTree(folder: string) {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  // Folders and links are dropped, so an empty folder or a link never shows in a comparison of
  // trees.
  const files = entries.filter((entry) => entry.isFile())
  const digests = files.map(async ({ parentPath, name }) => {
    const path = join(parentPath, name)
    // Cuts off the folder and one separator, so `folder` must not end in a separator itself.
    return [path.slice(folder.length + 1), digest(await readFile(path))]
  })
  return Object.fromEntries(await Promise.all(digests)) as Record<string, string>
}

function digest(content: string | Uint8Array) {
  return sha256Hex(content)
}

async function readReceipts(workspace: string) {
  const text = await readFile(join(workspace, '.tav/backup/receipts.ndjson'), 'utf8')
  // The file ends in a newline; without the trim, the last piece would be empty and fail to parse.
  return text
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line))
}

/**
 * Replaces top-level fields and keeps the others, `entriesHash` among them, so the ledger still
 * fits unless the caller changes that too.
 */
async function changeManifest(backup: string, change: Partial<BackupManifest>) {
  const file = join(backup, 'backup-manifest.json')
  const manifest = JSON.parse(await readFile(file, 'utf8'))
  await writeFile(file, JSON.stringify({ ...manifest, ...change }))
}

/** Changes the ledger as somebody would who also knows of its checksum. */
async function rewriteLedger(backup: string, change: (text: string) => string) {
  const file = join(backup, ledgerFile)
  const text = change(await readFile(file, 'utf8'))
  await writeFile(file, text)
  // Without the new checksum, every altered ledger would be refused for that reason, and the later
  // checks would never be reached.
  await changeManifest(backup, { entriesHash: sha256Hex(text) })
}
