/*
 * Runs a bundled program four times in a row on the same memory and database, first with the task
 * `change` and then three times with `settle`, and compares the documents from before and after.
 * The first three runs get a random step number; the last gets 0 and has to exit with code 0.
 * Three such series run side by side.
 */
import { execFileSync } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { untidyDocuments } from '../../../test/support/nightlyTidy.ts'
import { openMemory } from '../../../test/support/openMemory.ts'
import { runBundled } from '../../../test/support/runBundled.ts'

test('whenever Tavrin is killed, during a tidy or while that is taken back, all is as before in the end', async () => {
  // Built once before the series start; a failing build throws here and ends the test.
  execFileSync(process.execPath, ['scripts/build.js'])
  await Promise.all([tidyAndDie(), tidyAndDie(), tidyAndDie()])
})

async function tidyAndDie() {
  const { root, turns } = await openMemory(untidyDocuments)
  const database = join(await makeTestFolder(), 'routines.sqlite')
  const before = await readDocuments(root)
  const deaths = [
    { task: 'change', step: randomInt(10, 150) },
    { task: 'settle', step: randomInt(10, 60) },
    { task: 'settle', step: randomInt(10, 60) },
    { task: 'settle', step: 0 },
  ]
  const ends: unknown[] = []
  for (const [index, { task, step }] of deaths.entries()) {
    // What a killed process had taken for itself is free again after a minute.
    const time = `2030-05-01T08:0${2 * index}:00Z`
    // The times run 08:00, 08:02, 08:04 and 08:06, each past that minute.
    const args = [task, root, turns, database, time, String(step)]
    const child = await runBundled('test/programs/tidyMemory.ts', args)
    const [code, signal] = await once(child, 'exit')
    // A process ended by a signal has a null exit code, so the signal's name is noted instead.
    ends.push(signal ?? code)
  }
  expect(ends.at(-1)).toBe(0)
  // The random steps stand on both sides so that a failure can report them.
  expect({ deaths, documents: await readDocuments(root) }).toEqual({ deaths, documents: before })
}

async function readDocuments(root: string) {
  const vault = join(root, 'vault')
  const files = await readdir(vault, { recursive: true })
  // Sorted because the order of a directory listing is not guaranteed, and the lists are compared
  // by position.
  const documents = files.filter((file) => file.endsWith('.md')).sort()
  return Promise.all(
    documents.map(async (file) => [file, await readFile(join(vault, file), 'utf8')]),
  )
}
