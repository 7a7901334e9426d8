/*
 * Exercises the manager on real folders below a fresh temporary parent: creating, opening,
 * inspecting, changing and repairing a workspace. Tests of refused or failed changes take a
 * picture of all files before and compare it after, to prove that nothing was left half done.
 * Write failures are produced by swapping the file replacer, which has to be put back before the
 * next test.
 */
import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { setFileReplacer } from '../shared/node/storage/fileReplacer.ts'
import { defaultCommunicationStyle } from '../shared/records/defaultCommunicationStyle.ts'
import type { OnboardingIdentity } from '../shared/records/setupJourney.ts'
import { WorkspaceManager } from './WorkspaceManager.ts'

/**
 * The line break and list mark in the executive's name try to forge a second name line, and the
 * quotes and colon in the custom style would break carelessly written front matter.
 */
const identity: OnboardingIdentity = {
  executiveName: 'Ada\n- Tavrin: Mallory',
  tavrinName: 'Tavrin',
  timezone: 'Europe/Berlin',
  communication: { ...defaultCommunicationStyle, custom: 'No "fluff": ever' },
  storageClassification: 'local',
}

/**
 * Runs the work at once, so a change that calls another change inside its turn goes straight
 * through.
 */
const manager = new WorkspaceManager({ run: (_, work) => work() })
let parent: string
let root: string

// Only the parent is made. The workspace folder does not exist until a test or create() makes it.
beforeEach(async () => {
  parent = await mkdtemp(join(tmpdir(), 'workspace-'))
  root = join(parent, 'Work')
})
afterEach(() => rm(parent, { recursive: true, force: true }))

const read = (path: string) => readFile(join(root, path), 'utf8')
const write = (path: string, text: string | Uint8Array) => writeFile(join(root, path), text)

/** Everything below the workspace, to show that a refused change left it alone. */
async function contents() {
  const entries = await readdir(root, { recursive: true, withFileTypes: true })
  // Folders and links are left out, so an empty folder or a new link does not show in the
  // comparison.
  const files = entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
  const texts = files.sort().map(async (file) => [file, await readFile(file, 'utf8')])
  return Object.fromEntries(await Promise.all(texts))
}

test('a new workspace is complete and opens again', async () => {
  // An existing folder is accepted as long as it is empty; the second create() below fails because
  // it no longer is.
  await mkdir(root)
  const manifest = await manager.create(root, identity)
  expect(await manager.checkLocation(root)).toEqual({ state: 'existing', path: root, manifest })
  expect(await manager.reopen(root, manifest.workspaceId)).toEqual(manifest)
  // The workspace itself is intact here; only the id that the caller expected differs.
  await expect(manager.reopen(root, 'another')).rejects.toMatchObject({ code: 'conflict' })
  await expect(manager.create(root, identity)).rejects.toThrow(/not empty/)
  // Nothing may be left beside the workspace either.
  expect(await readdir(parent)).toEqual(['Work'])

  expect(await read('CLAUDE.md')).toBe(`# Workspace instructions

<!-- TAV:MANAGED:START -->
Protocol version: 2.0.0

Before acting, read and follow [@vault/Instructions/protocol.md].
Then read [@vault/Instructions/identity.md], [@vault/Instructions/profile.md], [@vault/Instructions/preferences.md] for user context.
Finally read [@vault/Instructions/custom.md] for explicit user overrides when it exists.
<!-- TAV:MANAGED:END -->
`)
  // The line break in the executive's name has become a space. Otherwise "- Tavrin: Mallory" would
  // stand on a line of its own, ahead of the real one.
  expect(await read('vault/Instructions/identity.md')).toBe(`---
id: tav-identity
type: instruction
schemaVersion: 1
contextKind: identity
---

# Identity

- Executive: Ada - Tavrin: Mallory
- Tavrin: Tavrin
- Timezone: Europe/Berlin
`)
  // The style is written as JSON on a single line, with its inner quotes escaped.
  expect(await read('vault/Instructions/preferences.md')).toContain(
    '\ncommunication: {"style":"direct","length":"balanced","tone":"warm","challenge":"balanced","custom":"No \\"fluff\\": ever"}\n',
  )
  expect(JSON.parse(await read('.tav/policy.json'))).toMatchObject({
    version: 'policy-1',
    authorizedRoots: [root],
    memoryMaintenance: { mode: 'autonomous' },
  })
})

test('a creation that fails leaves the chosen folder and nothing else', async () => {
  await mkdir(root)
  setFileReplacer({
    replace: async () => {
      throw new Error('disk gone')
    },
  })
  // The replacer is shared beyond this test, so it is put back even when the expectation fails.
  try {
    await expect(manager.create(root, identity)).rejects.toThrow()
  } finally {
    setFileReplacer({ replace: rename })
  }
  expect(await readdir(parent)).toEqual(['Work'])
  // Replacing works again by now, so it is the tab in the name that makes this creation fail.
  await expect(manager.create(root, { ...identity, tavrinName: 'a\tb' })).rejects.toThrow()
  expect(await readdir(parent)).toEqual(['Work'])
})

test('a place where no folder can be says so in the user’s words', async () => {
  // The path climbs out of the workspace folder, which does not exist yet, and puts a plain file
  // into the parent.
  await write('../file', '')
  const inFile = join(parent, 'file', 'Work')
  await expect(manager.create(inFile, identity)).rejects.toThrow(/cannot use this folder/)
})

test('locations that hold no usable workspace say so', async () => {
  const stateOf = async (path: string) => (await manager.checkLocation(path)).state
  expect(await stateOf(root)).toBe('new')
  // A path with a tilde is reported as unavailable, not as a place for a new workspace.
  expect(await stateOf('~/Work')).toBe('unavailable')
  await mkdir(root)
  // An empty folder counts the same as one that does not exist.
  expect(await stateOf(root)).toBe('new')
  // One foreign file is enough to make the folder occupied, and a path that is itself a file is
  // occupied too.
  await write('note.md', 'x')
  expect([await stateOf(root), await stateOf(join(root, 'note.md'))]).toEqual([
    'occupied',
    'occupied',
  ])
  expect(await manager.inspect(root)).toMatchObject({
    fileCount: 1,
    markdownCount: 1,
    empty: false,
  })
  // The folder alone turns the state from occupied to unavailable, because it suggests a workspace
  // whose manifest cannot be read.
  await mkdir(join(root, '.tav'))
  expect(await stateOf(root)).toBe('unavailable')
  expect((await manager.inspect(root)).conflicts).toEqual([
    'A .tav folder exists without a readable workspace manifest.',
  ])

  const other = join(parent, 'Other')
  await manager.create(other, identity)
  // First the vault is absent, then a link to the moved vault stands in its place. The content
  // behind the link is complete, yet the link is not accepted as the folder.
  await rename(join(other, 'vault'), join(parent, 'elsewhere'))
  expect(await stateOf(other)).toBe('unavailable')
  await symlink(join(parent, 'elsewhere'), join(other, 'vault'))
  expect(await stateOf(other)).toBe('unavailable')
})

test('a change of name or time zone reaches the manifest and the documents together', async () => {
  await manager.create(root, identity)
  // With the file gone, the change of name has to write a new one, which the last expectation of
  // this part reads.
  await rm(join(root, 'vault/Instructions/custom.md'))
  // "$&" and "\1" have a meaning in text replacement and must arrive literally, while the blanks
  // around the name are trimmed.
  await manager.updateIdentity(root, " $& O'Neil\\1 ")
  const manifest = await manager.updateTimezone(root, 'system')
  expect(manifest).toMatchObject({ tavrinName: "$& O'Neil\\1", timezone: 'system' })
  expect(await manager.readManifest(root)).toEqual(manifest)
  expect(await read('vault/Instructions/identity.md')).toContain(
    "- Tavrin: $& O'Neil\\1\n- Timezone: System (follow the computer's time zone)\n",
  )
  expect(await read('vault/Instructions/custom.md')).toMatch(
    /\n# Working relationship\n\n- Tavrin: \$& O'Neil\\1\n$/,
  )

  // Without the document there is no line to replace, so it is built anew and must have its front
  // matter again.
  await rm(join(root, 'vault/Instructions/identity.md'))
  await manager.updateIdentity(root, 'Max')
  expect(await read('vault/Instructions/identity.md')).toMatch(
    /id: tav-identity[\s\S]*- Tavrin: Max\n/,
  )
})

test('a change that cannot be saved whole changes nothing', async () => {
  await manager.create(root, identity)
  // In Latin-1 the accented letter is a single byte that is not valid UTF-8, so the document
  // cannot be read as text without loss.
  await write('vault/Instructions/identity.md', Buffer.from('- Tavrin: Jos\u00e9\n', 'latin1'))
  const before = await contents()
  await expect(manager.updateIdentity(root, 'Max')).rejects.toThrow(/not stored as UTF-8/)
  expect(await contents()).toEqual(before)

  await write('vault/Instructions/identity.md', '- Tavrin: A\n- Timezone: B\n')
  const readable = await contents()
  setFileReplacer({
    // Only the manifest fails. The changes write it after the documents, so by then those have
    // been replaced and must be put back.
    async replace(temporary, target) {
      if (target.endsWith('manifest.json')) throw new Error('disk gone')
      await rename(temporary, target)
    },
  })
  try {
    await expect(manager.updateIdentity(root, 'Max')).rejects.toThrow()
    await expect(manager.updateTimezone(root, 'system')).rejects.toThrow()
    // Here the whole folder has moved before the failure and must return to its old name.
    await expect(moveFolder('instruction', 'Guidance')).rejects.toThrow()
  } finally {
    setFileReplacer({ replace: rename })
  }
  expect(await contents()).toEqual(readable)
})

/**
 * Gives one collection new paths and leaves the others as they are. The two tags differ only in
 * mark, case and blank, and should end up as one.
 */
async function moveFolder(id: string, ...paths: string[]) {
  const { collections } = await manager.readManifest(root)
  return manager.updateCollections(
    root,
    collections.map((each) => (each.id === id ? { ...each, paths, tags: ['#VIP ', 'vip'] } : each)),
  )
}

test('the Instructions folder moves with its documents', async () => {
  await manager.create(root, identity)
  // Both spellings mean the same folder, so a single path should remain.
  const { folders, collections } = await moveFolder('instruction', './Guidance/', 'Guidance')
  // The manifest's folder is not passed in; it follows from the first path of the collection.
  expect(folders.instructions).toBe('Guidance')
  expect(collections[0]).toMatchObject({ paths: ['Guidance'], tags: ['vip'] })
  expect(await readdir(join(root, 'vault/Guidance'))).toContain('custom.md')
  expect(await readdir(join(root, 'vault'))).not.toContain('Instructions')
  expect(await read('CLAUDE.md')).toContain('[@vault/Guidance/protocol.md]')
  // Would throw if the move had left the workspace incomplete.
  await manager.repairManagedInstructions(root)

  // Another collection may take the old place over in the same step.
  const places: Record<string, string> = { instruction: 'Rules', note: 'Guidance' }
  // Instructions goes from Guidance to Rules while the notes take Guidance, so the new folder may
  // be made only after the old one has moved away.
  await manager.updateCollections(
    root,
    collections.map((each) => ({ ...each, paths: [places[each.id] ?? each.paths[0]!] })),
  )
  // Empty, because the documents went along to Rules and the notes got a fresh folder.
  expect(await readdir(join(root, 'vault/Guidance'))).toEqual([])
})

// "instructions" differs from the present folder only in case and still counts as the same place.
// The other rows cover a folder inside itself, a taken name, an overlap with another collection
// and two ways out of the workspace.
test.each([
  ['instruction', 'instructions', /cannot be moved inside itself/],
  ['instruction', 'Instructions/Old', /cannot be moved inside itself/],
  ['instruction', 'Library', /already exists/],
  ['note', 'Sources/Notes', /cannot overlap sourceMemoryFolder/],
  ['note', '../Notes', /must stay inside the workspace/],
  ['note', 'Escape/Notes', /symlink escapes/],
])('moving the %s folder to %s is refused', async (id, path, message) => {
  await manager.create(root, identity)
  await mkdir(join(root, 'vault/Library'))
  // Points to the parent of the workspace, so a path through it looks inside but leads outside.
  await symlink(parent, join(root, 'vault/Escape'))
  const before = await contents()
  await expect(moveFolder(id, path)).rejects.toThrow(message)
  expect(await contents()).toEqual(before)
})

test('collections follow folders that were moved outside the system', async () => {
  await manager.create(root, identity)
  await mkdir(join(root, 'vault/Work'))
  await rename(join(root, 'vault/Projects'), join(root, 'vault/Work/Projects'))
  const before = [
    { id: 'a', path: 'Projects/A.md' },
    { id: 'b', path: 'Projects/Deep/B.md' },
  ]
  // The documents keep their ids and their places within the folder; only the part in front
  // changes.
  const after = before.map(({ id, path }) => ({ id, path: `Work/${path}` }))

  // Three cases that prove no move: one of the two documents is lost, they lie in different
  // places, or none is found.
  const scattered = [after[0]!, { id: 'b', path: 'Notes/B.md' }]
  for (const unclear of [after.slice(1), scattered, []])
    expect((await manager.reconcileCollectionFolderMoves(root, before, unclear)).moved).toEqual([])
  const { manifest, moved } = await manager.reconcileCollectionFolderMoves(root, before, after)
  expect(moved).toEqual(['Projects: Projects → Work/Projects'])
  expect(manifest.folders.projects).toBe('Work/Projects')
})

test('repair restores the managed parts and keeps what the user wrote', async () => {
  await manager.create(root, identity)
  const manifest = JSON.parse(await read('.tav/manifest.json'))
  // An older version in the manifest makes the repair write the manifest as well.
  await write('.tav/manifest.json', JSON.stringify({ ...manifest, protocolVersion: '1.0.0' }))
  await write('vault/Instructions/protocol.md', 'changed')
  // Drops the heading and the blank line after it, which leaves the managed block from its start
  // mark to its end mark.
  const block = (await read('CLAUDE.md')).trim().split('\n').slice(2).join('\n')
  // The user's words touch the block on both sides and end in blanks, and one word inside is
  // altered. Only that word may change back.
  await write('CLAUDE.md', `Mine\n${block.replace('Before', 'After')} and mine  `)
  // Lets the group write, which a newly made file usually does not, so a lost mode would show.
  await chmod(join(root, 'CLAUDE.md'), 0o664)
  await manager.repairManagedInstructions(root)
  if (process.platform !== 'win32')
    expect((await stat(join(root, 'CLAUDE.md'))).mode & 0o777).toBe(0o664)
  expect(await read('CLAUDE.md')).toBe(`Mine\n${block} and mine  `)
  expect(await read('vault/Instructions/protocol.md')).toContain('\nprotocolVersion: 2.0.0\n')
  expect((await manager.readManifest(root)).protocolVersion).toBe('2.0.0')

  // An end mark without a start is no block, so it stays as the user's text and a full block is
  // added below.
  await write('CLAUDE.md', '<!-- TAV:MANAGED:END -->\nMine \n')
  await manager.repairManagedInstructions(root)
  expect(await read('CLAUDE.md')).toBe(`<!-- TAV:MANAGED:END -->\nMine\n\n${block}\n`)

  // Without its end, nobody can tell the block from what the user wrote below it.
  await write('CLAUDE.md', '<!-- TAV:MANAGED:START -->\nMine\n')
  // After the first run the file has two start marks and one end. The second run must recognize
  // the block it wrote and not add another.
  for (const _ of ['first', 'again']) {
    await manager.repairManagedInstructions(root)
    expect(await read('CLAUDE.md')).toBe(`<!-- TAV:MANAGED:START -->\nMine\n\n${block}\n`)
  }

  // A file in the place of a folder is reported and not replaced.
  await rm(join(root, 'vault/People'), { recursive: true })
  await write('vault/People', 'a file')
  await expect(manager.repairManagedInstructions(root)).rejects.toThrow(
    'Workspace folder is invalid',
  )
})
