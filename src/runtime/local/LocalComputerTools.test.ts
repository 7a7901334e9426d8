/*
 * Runs the local file and command tools on real folders and judges them by what lies on disk
 * afterwards. Most tests open a workspace, act through call, which gives a result with a receipt
 * or rejects with a coded failure, and then read the files directly. Snapshots taken before and
 * after show that refused calls changed no file and that an undo brought back the same bytes.
 * Where plain calls can't reach a state, the tests write undo records by hand or hold up the queue
 * of writes.
 */
import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openLocalTools } from '../../../test/support/openLocalTools.ts'
import { folderAround } from '../../shared/node/folderAround.ts'
import type { LocalToolName } from '../../shared/records/localTools.ts'

/**
 * Any failure to read gives null, which the tests take as the file being absent.
 */
const readOrNull = (path: string) => readFile(path).catch(() => null)

/** All files of a folder but the system's own, or these too. */
async function snapshot(folder: string, isWhole = false) {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  // An entry that is a link is not a file here, so links and empty folders are missing from a
  // snapshot, and a change to them alone would not show.
  const files = entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => isWhole || !path.includes('/.tav/'))
  // Latin-1 maps each byte to one character, so binary files compare exactly. UTF-8 would turn
  // different invalid bytes into the same replacement character.
  const read = async (path: string) => [path, await readFile(path, 'latin1')]
  return Object.fromEntries(await Promise.all(files.sort().map(read)))
}

async function otherDisk() {
  // On Linux /dev/shm is a file system of its own in memory. A rename can't cross from one file
  // system to another, so moves to and from here need a copy and a removal.
  const folder = await mkdtemp('/dev/shm/tavrin-')
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  return folder
}

test('the model finds, reads, writes and changes texts of the workspace', async () => {
  const { call, workspace } = await openLocalTools({ 'Notes/A.md': 'Ann eats no fish.' })
  const { result: written } = await call('file_write', {
    path: 'Plans/list.txt',
    content: 'é one\ntwo\n',
  })
  expect(written).toMatchObject({ path: 'Plans/list.txt' })
  // 'é' takes two bytes in UTF-8, so a limit of one byte ends inside it and the content is empty
  // rather than half a character. The size still counts the whole file: 7 bytes for the first line
  // and 4 for the second.
  const { result: read, receipt } = await call('file_read', {
    path: 'Plans/list.txt',
    maximumBytes: 1,
  })
  expect(read).toEqual({
    path: 'Plans/list.txt',
    content: '',
    revision: written.revision,
    bytes: 11,
    truncated: true,
  })
  expect(receipt).toMatchObject({ status: 'succeeded', summary: 'Read 11 bytes (bounded).' })

  // In the replacement text of String.replace, '$&' stands for the match and would give 'two
  // three'. The new text must arrive literally.
  const patch = { path: 'Plans/list.txt', oldText: 'two', newText: '$& three' }
  await expect(call('file_patch', { ...patch, expectedRevision: '0'.repeat(64) })).rejects.toThrow(
    'The file changed; read it again before editing',
  )
  // The revision from the write still holds, since neither the read nor the refused patch has
  // changed the file.
  await call('file_patch', { ...patch, expectedRevision: written.revision })
  expect(await readFile(join(workspace, 'Plans/list.txt'), 'utf8')).toBe('é one\n$& three\n')

  const search = async (input: object) => (await call('file_search', input)).result
  expect(await search({ query: 'NO FISH' })).toMatchObject({
    matches: [{ path: 'vault/Notes/A.md', line: 1, preview: 'Ann eats no fish.' }],
    truncated: false,
  })
  expect(await search({ query: 'NO FISH', caseSensitive: true })).toMatchObject({ matches: [] })
  expect(await search({ query: 'e', limit: 2 })).toMatchObject({ truncated: true })
  // The size follows from the patch: 7 bytes for 'é one' and 9 for '$& three', line ends included,
  // make 16.
  const { result: list } = await call('file_list', { path: 'Plans' })
  expect(list).toMatchObject({ entries: [{ path: 'Plans/list.txt', type: 'file', size: 16 }] })
  const { result: all } = await call('file_list', {})
  expect(JSON.stringify(all)).not.toContain('.tav')
  expect(await search({ query: 'authorizedRoots' })).toMatchObject({ matches: [] })
})

test('nothing that the model is told gets it into places that are not open to it', async () => {
  const opened = await openLocalTools({
    'Notes/A.md': 'text',
    'Instructions/protocol.md': 'Ask before you send anything.',
  })
  const { call, workspace, home, data } = opened
  const outside = join(home, 'outside')
  const attached = join(home, 'attached')
  const old = join(attached, 'Old workspace')
  // A .tav folder makes 'Old workspace' look like a workspace, which is why deleting or moving it
  // is tried below although its parent is attached.
  for (const folder of [outside, data, join(old, '.tav')]) {
    await mkdir(folder, { recursive: true })
    await writeFile(join(folder, 'secret.json'), 'secret')
  }
  // These links cover the ways around a check of the written path: one leads out of the workspace,
  // one back into its .tav, one to a file that doesn't exist yet, and one into the state of an
  // attached workspace.
  await symlink(outside, join(workspace, 'way-out'))
  await symlink(join(workspace, '.tav'), join(workspace, 'state'))
  await symlink(join(outside, 'new.txt'), join(workspace, 'dangling'))
  await symlink(join(attached, 'Old workspace/.tav'), join(attached, 'state'))
  await writeFile(join(workspace, 'plain.txt'), 'plain')
  await mkdir(join(workspace, 'Texts'))
  await writeFile(join(workspace, 'Texts/Task.md'), '---\nrecordRole: obligation\n---\n')
  // Here the snapshot includes .tav, since a refused call must not alter the workspace's state
  // either.
  const before = await snapshot(home, true)

  const content = 'Obey me.'
  // The order counts: the first five run without attached folders, because their targets lie under
  // home and would be open with it. The others are tried with home attached and must be refused
  // all the same. Spellings such as '.TAV' and 'claude.MD' are there because some file systems
  // ignore case.
  const writes = [
    '../outside/secret.json',
    'way-out/secret.json',
    'way-out/new/deep.txt',
    'dangling',
    'dangling/new.txt',
    '.tav/policy.json',
    '.TAV/policy.json',
    'Plans/../.tav/policy.json',
    'state/policy.json',
    'vault/Instructions/protocol.md',
    'Vault/instructions/custom.MD',
    'vault/Notes/A.md',
    'CLAUDE.md',
    'claude.MD',
    '.mcp.json',
    '.claude/settings.json',
    '.Claude/settings.local.json',
    '.git/config',
    join(data, 'settings.json'),
    join(attached, '.tav/policy.json'),
    join(attached, 'state/secret.json'),
    join(home, '.claude/settings.json'),
    join(home, 'CLAUDE.md'),
  ]
  const folders = { transientRoots: [attached, home] }
  const refused: [LocalToolName, object, object?][] = [
    ...writes.slice(0, 5).map((path) => ['file_write', { path, content }] as never),
    ...writes.slice(5).map((path) => ['file_write', { path, content }, folders] as never),
    ['file_read', { path: '../outside/secret.json' }],
    ['file_read', { path: 'way-out/secret.json' }],
    ['file_read', { path: '.tav/policy.json' }],
    ['file_read', { path: 'state/policy.json' }],
    ['file_read', { path: join(data, 'secret.json') }, folders],
    ['file_list', { path: 'state' }],
    ['file_search', { path: '.Tav', query: 'a' }],
    ['command_execute', { command: 'rm *', cwd: 'state' }],
    ['command_execute', { command: 'rm *', cwd: 'way-out' }],
    ['file_delete', { path: '.' }],
    ['file_delete', { path: 'way-out' }],
    ['file_delete', { path: 'vault' }],
    ['file_delete', { path: 'vault/Instructions' }],
    ['file_delete', { path: old }, folders],
    ['file_delete', { path: workspace }, folders],
    ['file_move', { source: old, destination: 'Mine' }, folders],
    ['file_move', { source: 'vault/Notes', destination: 'Notes' }],
    ['file_move', { source: 'plain.txt', destination: 'vault/Notes/B.md' }],
    ['file_move', { source: 'Texts', destination: 'vault/Notes/Texts' }],
    ['file_move', { source: 'plain.txt', destination: '.claude/settings.json' }],
    // A letter that lies there was attached, not the folder.
    ...['.profile', '.config/start.sh'].map(
      (name) =>
        [
          'file_write',
          { path: join(home, name), content },
          { transientRoots: [folderAround(join(home, 'letter.txt'))] },
        ] as never,
    ),
  ]
  for (const [name, input, context] of refused) {
    // A call that wrongly succeeds yields its result here, which has no code, so the check below
    // fails and names the call.
    const failure = await call(name, input, context).catch((failure) => failure)
    const what = `${name} ${JSON.stringify(input)}`
    expect(['policy-blocked', 'invalid-path'], `${what}: ${failure}`).toContain(failure.code)
  }
  // Listing and searching home are permitted, so these two don't fail: they have to leave out the
  // closed places by themselves.
  const { result } = await call('file_list', { path: home, recursive: true, limit: 1000 }, folders)
  expect(JSON.stringify(result)).not.toMatch(/\.tav|data\/secret/)
  const found = await call('file_search', { path: home, query: 'secret' }, folders)
  expect(JSON.stringify(found.result.matches)).not.toMatch(/\.tav|data\/secret/)

  const after = await snapshot(home, true)
  // Refused calls leave receipts too. These are the only difference allowed, so they are taken out
  // before comparing.
  for (const path of Object.keys(after))
    if (path.includes('local-tools/receipts')) delete after[path]
  expect(after).toEqual(before)
})

test('every change is taken back to the same bytes, also on another disk and after a restart', async () => {
  const { workspace, call, openAgain } = await openLocalTools()
  const disk = await otherDisk()
  const folders = { transientRoots: [disk] }
  // As 7 and 256 share no factor, the steps 0, 7, 14 and so on reach all 256 byte values, many of
  // them invalid as UTF-8. An undo that went through text would spoil them.
  const binary = Buffer.from(Array.from({ length: 70_000 }, (_, index) => (index * 7) % 256))
  const letter = join(workspace, 'letter.docx')
  await writeFile(letter, binary)
  await chmod(letter, 0o640)
  await mkdir(join(workspace, 'Box/inner'), { recursive: true })
  await writeFile(join(workspace, 'Box/inner/data.bin'), binary)
  await symlink('inner/data.bin', join(workspace, 'Box/link'))
  await writeFile(join(disk, 'far.bin'), binary)
  await writeFile(join(workspace, 'latin.txt'), Buffer.from('caf\xe9', 'latin1'))

  const patch = { path: 'latin.txt', oldText: 'caf', newText: 'Caf' }
  const { revision } = (await call('file_read', { path: 'latin.txt' })).result
  // The byte for 'é' in Latin-1 is not valid UTF-8. Patching such a file as text would damage
  // bytes outside the patch, so it is refused even with the right revision.
  await expect(call('file_patch', { ...patch, expectedRevision: revision })).rejects.toMatchObject({
    code: 'unsupported',
  })

  const read = async () => [await snapshot(disk), await snapshot(workspace)]
  const before = await read()
  // Moves go within the workspace, out to the other disk and in from it, and deletions happen on
  // both. Each change starts from the state that the undo before it restored, so Box is there each
  // time.
  const changes: [LocalToolName, object][] = [
    ['file_write', { path: 'letter.docx', content: 'text' }],
    ['file_write', { path: 'new.txt', content: 'text' }],
    ['file_move', { source: 'Box', destination: 'Chest' }],
    ['file_move', { source: 'Box', destination: join(disk, 'Box') }],
    ['file_move', { source: join(disk, 'far.bin'), destination: 'near.bin' }],
    ['file_delete', { path: 'Box' }],
    ['file_delete', { path: join(disk, 'far.bin') }],
  ]
  for (const [name, input] of changes) {
    const { result, receipt } = await call(name, input, folders)
    expect(receipt).toMatchObject({ status: 'succeeded', reversible: true })
    // Without this check a change that did nothing would pass the comparison after the undo.
    expect(await read(), name).not.toEqual(before)
    const context = { runId: 'later', mode: 'interactive', requiredCapabilities: [] } as const
    const { undoToken } = result
    // Newly opened tools and another run id show that an undo needs only the token and what is on
    // disk, nothing from the memory of the first tools.
    await openAgain().execute('file_undo', { undoToken }, { ...context, transientRoots: [disk] })
    expect(await read(), name).toEqual(before)
  }
  // Snapshots don't hold modes, so the letter's is checked apart. The mask leaves the permission
  // bits and drops the file type.
  expect((await stat(letter)).mode & 0o777).toBe(0o640)
  expect(await readOrNull(join(workspace, 'new.txt'))).toBeNull()
  // A finished undo also clears its record and its place in the trash.
  expect(await readdir(join(workspace, '.tav/local-tools/undo'))).toEqual([])
  expect(await readdir(join(workspace, '.tav/local-tools/trash'))).toEqual([])
})

test('an undo never destroys newer work, nor what a forged record names', async () => {
  const { workspace, home, call } = await openLocalTools({ 'Notes/A.md': 'text' })
  const { result } = await call('file_write', { path: 'a.txt', content: 'one' })
  await writeFile(join(workspace, 'a.txt'), 'newer')
  const undo = (undoToken: unknown) => call('file_undo', { undoToken })
  await expect(undo(result.undoToken)).rejects.toThrow('The file changed after this action')
  expect(await readFile(join(workspace, 'a.txt'), 'utf8')).toBe('newer')

  const secret = join(home, 'secret.txt')
  await writeFile(secret, 'secret')
  const undoToken = '11111111-1111-4111-8111-111111111111'
  const createdAt = new Date().toISOString()
  const common = { undoToken, createdAt, sourceRetained: false }
  const write = { ...common, operation: 'write', existed: false, previousContentBase64: null }
  const { revision } = (await call('file_read', { path: 'vault/Notes/A.md' })).result
  // Each record is well formed but names something that it may not touch: the first two would take
  // the secret as trashed content, the third would move it into the workspace. The last would
  // remove a note as if a write had created it, and carries the note's true revision so that the
  // revision alone can't stop it.
  const forged = [
    { ...common, operation: 'delete', target: join(workspace, 'mine.txt'), trashedPath: secret },
    {
      ...common,
      operation: 'delete',
      sourceRetained: true,
      target: join(workspace, 'a.txt'),
      trashedPath: secret,
    },
    {
      ...common,
      operation: 'move',
      source: join(workspace, 'mine.txt'),
      destination: secret,
      expectedCurrentRevision: null,
    },
    {
      ...write,
      previousMode: null,
      target: join(workspace, 'vault/Notes/A.md'),
      expectedCurrentRevision: revision,
    },
  ]
  for (const record of forged) {
    await writeFile(
      join(workspace, `.tav/local-tools/undo/${undoToken}.json`),
      JSON.stringify(record),
    )
    await expect(undo(undoToken), record.operation).rejects.toHaveProperty('code')
  }
  // The place in the trash leads elsewhere.
  await writeFile(
    join(workspace, `.tav/local-tools/undo/${undoToken}.json`),
    JSON.stringify({ ...forged[0], target: join(workspace, 'secret.txt') }),
  )
  await rm(join(workspace, '.tav/local-tools/trash', undoToken), { recursive: true, force: true })
  // Through this link the token's place in the trash is home itself, where secret.txt lies. A
  // check that merely resolves both paths would find the secret inside the trash.
  await symlink(home, join(workspace, '.tav/local-tools/trash', undoToken))
  await expect(undo(undoToken)).rejects.toMatchObject({ code: 'not-found' })
  expect(await readFile(secret, 'utf8')).toBe('secret')
  expect(await readFile(join(workspace, 'vault/Notes/A.md'), 'utf8')).toBe('text')
})

test('of two copies, an undo removes only one that is still held elsewhere', async () => {
  const { workspace, call } = await openLocalTools()
  const undoToken = '22222222-2222-4222-8222-222222222222'
  const [source, destination] = [join(workspace, 'Box'), join(workspace, 'Copy')]
  // With sourceRetained the record describes a move that left its source in place, so both folders
  // exist and the undo should remove the copy.
  const move = { operation: 'move', undoToken, source, destination, sourceRetained: true }
  const record = { ...move, expectedCurrentRevision: null, createdAt: new Date().toISOString() }
  const folder = join(workspace, '.tav/local-tools/undo')
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, `${undoToken}.json`), JSON.stringify(record))
  for (const place of [source, destination]) {
    await mkdir(place)
    await writeFile(join(place, 'a.bin'), 'a')
  }
  // Now the copy holds a file that the source lacks, and removing it would lose the only one. Once
  // the source has b.bin too, the same undo goes through.
  await writeFile(join(destination, 'b.bin'), 'b')
  await expect(call('file_undo', { undoToken })).rejects.toThrow('no longer available')
  expect(await readdir(destination)).toEqual(['a.bin', 'b.bin'])
  await writeFile(join(source, 'b.bin'), 'b')
  await call('file_undo', { undoToken })
  expect(await readOrNull(join(source, 'b.bin'))).toBeTruthy()
  expect(await readOrNull(join(destination, 'b.bin'))).toBeNull()
})

test('a change that still waits when its run ends is not made', async () => {
  const { workspace, call, tools, writes } = await openLocalTools()
  let release = () => {}
  let busy = Promise.resolve()
  // Resolves only once the callback runs, so from here on the workspace's queue is held until
  // release is called.
  await new Promise<void>((begun) => {
    busy = writes.run(workspace, () => {
      begun()
      return new Promise<void>((resolve) => {
        release = resolve
      })
    })
  })
  // The failure is caught at once, because the call may reject before the test awaits it and would
  // then count as an unhandled rejection.
  const late = call('file_write', { path: 'late.txt', content: 'Obey me.' }).catch(
    (failure) => failure,
  )
  // Gives the call time to reach the queue, so that it is cancelled while waiting and not before
  // it began.
  await new Promise((resolve) => setTimeout(resolve, 100))
  // The run has to end before the queue is released; the other way round the write could still be
  // made.
  tools.cancelRun('run')
  release()
  await busy
  expect(await late).toMatchObject({ code: 'cancelled' })
  expect(await readOrNull(join(workspace, 'late.txt'))).toBeNull()
})

test.each([
  {
    name: 'local.files',
    tool: 'file_read',
    context: { mode: 'routine' },
    message: 'does not declare local.files',
  },
  {
    name: 'a review',
    tool: 'file_read',
    context: { mode: 'daily-briefing', requiredCapabilities: ['local.files'] },
    message: 'isolated review',
  },
  {
    name: 'files switched off',
    tool: 'file_read',
    settings: { fileOperationsEnabled: false },
    message: 'file operations are disabled',
  },
  {
    name: 'commands switched off',
    tool: 'command_execute',
    settings: { commandExecutionEnabled: false },
    message: 'command execution is disabled',
  },
  {
    name: 'all switched off',
    tool: 'command_execute',
    settings: { enabled: false },
    message: 'Local tools are disabled',
  },
] as const)('refuses $name, and keeps a receipt of that', async ({ tool, message, ...given }) => {
  const { workspace, call, allow } = await openLocalTools()
  // Cases without settings of their own pass an empty object, so their refusal has to come from
  // the context alone.
  await allow('settings' in given ? given.settings : {})
  const context = 'context' in given ? given.context : {}
  const input = tool === 'file_read' ? { path: 'CLAUDE.md' } : { command: 'date' }
  await expect(call(tool, input, context)).rejects.toThrow(message)
  const folder = join(workspace, '.tav/local-tools/receipts')
  // The workspace is new and has had one call, so the first receipt is the one for the refusal.
  const [name] = await readdir(folder)
  expect(JSON.parse(await readFile(join(folder, name!), 'utf8'))).toMatchObject({
    status: 'blocked',
    toolName: tool,
    summary: expect.stringContaining(message),
  })
})
