/*
 * Checks that CopyStages removes copies left by an instance that is gone, keeps those it is making
 * itself, and cleans up after work that ends.
 */
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../../test/support/makeTestFolder.ts'
import { CopyStages } from './CopyStages.ts'

test('after a crash half-made copies go, but not those that are being made', async () => {
  const home = await makeTestFolder()
  const [data, disk] = [join(home, 'data'), join(home, 'disk')]
  await mkdir(disk)
  const copyWithoutEnd = (stages: CopyStages, name: string) =>
    new Promise<string>((resolve) => {
      const copy = async (stage: string) => {
        await writeFile(stage, 'Half a film')
        resolve(stage)
        await new Promise(() => {})
      }
      void stages.use(join(disk, name), copy)
    })
  // This instance stands for the killed application: its copy never ends, and the next instance
  // doesn't have its id among those in use.
  await copyWithoutEnd(new CopyStages(data), 'killed')
  const stages = new CopyStages(data)
  const living = await copyWithoutEnd(stages, 'living')
  await stages.removeLeftovers()
  expect(await readdir(disk)).toEqual([basename(living)])
  // Only the note of the living copy remains.
  expect(await readdir(data)).toHaveLength(1)
  await stages.use(join(disk, 'done'), (stage) => writeFile(stage, 'A film'))
  expect(await readdir(disk)).toEqual([basename(living)])
})
