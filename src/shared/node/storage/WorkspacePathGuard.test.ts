/*
 * Checks the guard and the file listing against one real folder tree with links. The tree is built
 * once and shared, which works because no test writes to it: the guard only computes paths, also
 * for targets that do not exist. A folder beside the workspace gives the links somewhere forbidden
 * to lead.
 */
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { listFilesRecursively } from './listFilesRecursively.ts'
import { WorkspacePathGuard } from './WorkspacePathGuard.ts'

let folder: string
let root: string
let guard: WorkspacePathGuard

beforeAll(async () => {
  // The guard answers with real paths, so the expected ones must not lead through a link either.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'tavrin-guard-')))
  root = join(folder, 'workspace')
  await mkdir(join(root, 'notes', '.git'), { recursive: true })
  await mkdir(join(folder, 'outside'))
  await writeFile(join(folder, 'outside', 'secret.md'), '')
  await writeFile(join(root, 'notes', 'plan.md'), '')
  await writeFile(join(root, 'notes', '.git', 'config'), '')
  await symlink(join(folder, 'outside'), join(root, 'way-out'), 'junction')
  await symlink(join(root, 'notes'), join(root, 'short-cut'), 'junction')
  await symlink(join(folder, 'outside', 'not-yet.md'), join(root, 'dangling.md'))
  guard = new WorkspacePathGuard(root)
})

afterAll(() => rm(folder, { recursive: true }))

test('gives the real path of what exists, and the place of what does not', async () => {
  expect(await guard.resolve('short-cut\\plan.md')).toBe(join(root, 'notes', 'plan.md'))
  expect(await guard.resolve('new/folder/plan.md')).toBe(join(root, 'new', 'folder', 'plan.md'))
  expect(await guard.resolve('.TAV/state', { allowTav: true })).toBe(join(root, '.TAV', 'state'))
  // Only the first segment is compared with .tav; deeper down the name is allowed.
  expect(await guard.resolve('notes/.tav')).toBe(join(root, 'notes', '.tav'))
})

const segment = 'The path contains an invalid segment'
const link = 'A symlink escapes the workspace'
// For way-out/new/plan.md the guard climbs to way-out, the nearest thing that exists, and finds
// its real path outside. The name ..hidden passes the segment check and is refused only because
// isInside rejects leading points.
test.each([
  ['/etc/passwd', 'Absolute paths are not allowed'],
  ['', segment],
  ['.', segment],
  ['notes/', segment],
  ['notes/../../outside', segment],
  ['notes/nul.md', segment],
  ['Com3', segment],
  ['notes/plan ', segment],
  ['C:plan.md', segment],
  ['plan\0.md', segment],
  ['.TAV/state', 'Product state cannot be mutated directly'],
  ['..hidden', 'The path escapes the workspace'],
  ['way-out/secret.md', link],
  ['way-out/new/plan.md', link],
  ['dangling.md', link],
])('refuses %j', async (path, message) => {
  await expect(guard.resolve(path)).rejects.toMatchObject({ code: 'invalid-path', message })
})

test('lists every file and link below a folder, but follows no link', async () => {
  const files = await listFilesRecursively(root)
  // Sorted because the order of folder entries is up to the system.
  expect(files.sort()).toEqual(['dangling.md', 'notes/plan.md', 'short-cut', 'way-out'])
})
