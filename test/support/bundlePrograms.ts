import { buildPrograms } from './buildPrograms.ts'
import { makeTestFolder } from './makeTestFolder.ts'

/** Bundles TypeScript programs, `{ name: entry }`, as `name.mjs` into a folder that the test owns. */
export async function bundlePrograms(entries: Record<string, string>) {
  const folder = await makeTestFolder()
  await buildPrograms(folder, entries)
  return folder
}
