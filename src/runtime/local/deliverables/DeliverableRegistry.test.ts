/*
 * Checks through tool calls in a test workspace that a shown document can be opened later only
 * while it is unchanged and in its place, that forged records open nothing else, and which calls
 * give the user cards. A call such as file_show answers with artifacts, whose artifactId and
 * revision the registry takes to find the record and judge the file anew. Two of the tests
 * therefore change files or records between these steps.
 */
import { mkdir, readdir, readFile, rename, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openLocalTools } from '../../../../test/support/openLocalTools.ts'
import { sha256Hex } from '../../../shared/node/sha256Hex.ts'
import type { LocalToolName } from '../../../shared/records/localTools.ts'

test('a document opens as long as it is the one that was shown', async () => {
  const { workspace, deliverables, call } = await openLocalTools()
  const path = join(workspace, 'report.txt')
  // Each é takes two bytes in UTF-8, so the file has 300,000 bytes. The preview takes the first
  // 200,000, which are 100,000 characters, and says that it was cut.
  await writeFile(path, 'é'.repeat(150_000))
  const { artifacts = [] } = await call('file_show', { path: 'report.txt' })
  expect(artifacts).toMatchObject([{ displayName: 'report.txt', operation: 'shown' }])
  const { artifactId, revision } = artifacts[0]!
  expect((await deliverables.resolve(artifactId, revision)).path).toBe(path)
  expect(await deliverables.preview(artifactId, revision)).toEqual({
    text: 'é'.repeat(100_000),
    truncated: true,
  })

  // The new size changes the stamp by which the registry remembers a revision, so the file is
  // hashed again. It is still in its place, which makes this a conflict and not a missing file.
  await writeFile(path, 'Changed')
  await expect(deliverables.resolve(artifactId, revision)).rejects.toMatchObject({
    code: 'conflict',
  })
  await rename(path, `${path}.old`)
  const missing = { code: 'not-found' }
  await expect(deliverables.resolve(artifactId, revision)).rejects.toMatchObject(missing)
  // The link leads to a file that exists, but its real path ends in .old and so differs from the
  // recorded one.
  await symlink(`${path}.old`, path)
  await expect(deliverables.resolve(artifactId, revision)).rejects.toMatchObject(missing)
  await expect(deliverables.resolve('../policy', revision)).rejects.toMatchObject(missing)
})

test('no record opens a program, nor what another document was', async () => {
  const { workspace, deliverables, call } = await openLocalTools()
  await writeFile(join(workspace, 'letter.pdf'), '%PDF-')
  await writeFile(join(workspace, 'run.desktop'), '[Desktop Entry]')
  const { artifacts = [] } = await call('file_show', { path: 'letter.pdf' })
  const { artifactId, revision } = artifacts[0]!
  const folder = join(workspace, '.tav/conversation-deliverables')
  const [name] = await readdir(folder)
  const record = JSON.parse(await readFile(join(folder, name!), 'utf8'))

  // Writes a record that agrees with itself: the id is the hash of the source, the revision that
  // of the bytes, and the file name has both. The media type stays the letter's.
  const forge = async (source: string) => {
    const bytes = await readFile(join(workspace, source))
    const reference = {
      ...record.reference,
      artifactId: sha256Hex(source),
      revision: sha256Hex(bytes),
    }
    const file = `${reference.artifactId}-${reference.revision}.json`
    await writeFile(join(folder, file), JSON.stringify({ ...record, source, reference }))
    return deliverables.resolve(reference.artifactId, reference.revision)
  }
  await expect(forge('run.desktop')).rejects.toMatchObject({ code: 'not-found' })
  await expect(forge('.tav/policy.json')).rejects.toMatchObject({ code: 'not-found' })
  // The same forging works for the letter, so the refusals above come from the source and not from
  // a badly made record.
  await expect(forge('letter.pdf')).resolves.toBeTruthy()
  // The id is still the hash of letter.pdf and no longer fits the source.
  await writeFile(join(folder, name!), JSON.stringify({ ...record, source: 'run.desktop' }))
  await expect(deliverables.resolve(artifactId, revision)).rejects.toMatchObject({
    code: 'not-found',
  })
})

test('the user gets a card for each document that a call makes, and for no other file', async () => {
  const { workspace, call } = await openLocalTools()
  await mkdir(join(workspace, 'Reports'))
  await writeFile(join(workspace, 'Reports/old.csv'), 'old')
  await writeFile(join(workspace, 'Reports/same.csv'), 'same')
  const command =
    'echo a > new.txt; echo b >> old.csv; mkdir -p tmp; echo c > tmp/c.txt; echo d > d.bin'
  const cards = async (name: LocalToolName, given: object) => {
    const { artifacts = [] } = await call(name, given)
    return artifacts.map(({ relativePath, operation }) => `${operation} ${relativePath}`).sort()
  }
  const made = await cards('command_execute', { command, cwd: 'Reports' })
  expect(made).toEqual(['created Reports/new.txt', 'updated Reports/old.csv'])
  const quiet = { cwd: 'Reports', presentation: 'background' }
  expect(await cards('command_execute', { command, ...quiet })).toEqual([])
  const failing = { command: `${command}; exit 1`, cwd: 'Reports' }
  expect(await cards('command_execute', failing)).toEqual([])
  const note = { path: 'Reports/note.md', content: 'text' }
  expect(await cards('file_write', note)).toEqual(['created Reports/note.md'])
  expect(await cards('file_write', { ...note, path: 'README.md' })).toEqual([])
  // For file_write the folder build counts as part of the name, while file_show judges note.md
  // alone.
  expect(await cards('file_write', { ...note, path: 'build/note.md' })).toEqual([])
  expect(await cards('file_show', { path: 'build/note.md' })).toEqual(['shown build/note.md'])
  await expect(call('file_show', { path: 'Reports/d.bin' })).rejects.toThrow('cannot be previewed')
})
