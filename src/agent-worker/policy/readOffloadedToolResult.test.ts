/*
 * Runs the reader against real files in a temporary folder that is made before each test and
 * removed after it. A test saves a file, wraps its path in a notice and checks whether the text or
 * the untouched notice comes back.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readOffloadedToolResult } from './readOffloadedToolResult.ts'

let folder: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tool-results-'))
})
afterEach(() => rm(folder, { recursive: true, force: true }))

/**
 * The folder 'nowhere' is not created, so these tests also show that a missing root is passed
 * over. It is a function because folder is set anew before each test.
 */
const options = () => ({
  allowedProjectRoots: [join(folder, 'nowhere'), join(folder, 'projects')],
  maximumBytes: 10,
})
const noticeOf = (path: string) =>
  `Error: result (74,120 characters across 1 line) exceeds maximum allowed tokens. Output has been saved to ${path}.\nRead it in parts.`

async function save(path: string, text: string) {
  const file = join(folder, path)
  await mkdir(dirname(file), { recursive: true })
  await writeFile(file, text)
  return file
}

test('the saved result takes the place of the notice', async () => {
  const file = await save('projects/work/session/tool-results/mail 1.txt', 'Ten bytes!')
  expect(await readOffloadedToolResult(noticeOf(file), options())).toEqual({
    output: 'Ten bytes!',
    offloaded: true,
    error: null,
  })
})

// Each case breaks one condition alone. The limit is 10 bytes: 'Ten bytes!' has exactly 10 and is
// read, 'Eleven byte' has 11 and is not.
test.each([
  ['too large', 'projects/a/tool-results/x.txt', 'Eleven byte'],
  ['empty', 'projects/a/tool-results/x.txt', ''],
  ['in another folder', 'projects/a/notes/x.txt', 'text'],
  ['outside the projects', 'other/tool-results/x.txt', 'text'],
])('a file is not read: %s', async (_, path, text) => {
  const output = noticeOf(await save(path, text))
  expect(await readOffloadedToolResult(output, options())).toEqual({
    output,
    offloaded: false,
    error: 'The oversized connector result is unavailable.',
  })
})

test('a link out of the projects is not followed', async () => {
  // Saving other.txt creates the tool-results folder that the link needs; the join then gives
  // x.txt beside it. The link's target also lies in a folder named tool-results and is small
  // enough, so that the root check alone refuses it.
  const link = join(await save('projects/a/tool-results/other.txt', 'text'), '../x.txt')
  await symlink(await save('other/tool-results/x.txt', 'text'), link)
  expect(await readOffloadedToolResult(noticeOf(link), options())).toMatchObject({
    offloaded: false,
    error: expect.any(String),
  })
})

// Neither output gets as far as a file: an array is no string, and the pattern matches a notice
// only at the very start.
test.each([
  ['structured output', [{ type: 'text', text: noticeOf('/tmp/tool-results/x.txt') }]],
  ['text that quotes a notice', `He wrote: ${noticeOf('/tmp/tool-results/x.txt')}`],
])('%s stays as it is', async (_, output) => {
  expect(await readOffloadedToolResult(output)).toEqual({ output, offloaded: false, error: null })
})
