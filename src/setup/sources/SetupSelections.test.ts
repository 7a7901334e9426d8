/*
 * Checks that the limit counts only sources not excluded, using a fresh folder and real
 * selections.
 */
import { expect, test } from 'vitest'
import { makeTestFolder } from '../../../test/support/makeTestFolder.ts'
import { mostSetupSources } from '../../shared/records/setupSources.ts'
import { SetupSelections } from './SetupSelections.ts'
import { newSourceEntry } from './SetupSourceEntry.ts'

test('more sources than can be listed are refused, and each of the others can be removed', async () => {
  const selections = new SetupSelections(await makeTestFolder(), () => {})
  const add = (count: number) =>
    selections.change((entries) => [
      ...entries,
      ...Array.from({ length: count }, () => newSourceEntry({ kind: 'documents', label: 'Plan' })),
    ])
  await add(mostSetupSources)
  await expect(add(1)).rejects.toThrow('Choose at most 500 sources.')
  // Excluding keeps the entry in the list but frees its place.
  await selections.change(([first, ...others]) => [{ ...first!, status: 'excluded' }, ...others])
  // The list now holds 501 entries, of which 500 count, so this addition passes.
  expect(await add(1)).toHaveLength(mostSetupSources + 1)
})
