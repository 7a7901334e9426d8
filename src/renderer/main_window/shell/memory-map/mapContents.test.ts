/*
 * Checks that glideBetween starts a changed map in its old state and ends it in its new one. Two
 * maps are built from paths alone, and the place of the document they share is compared at both
 * ends of the glide.
 */
import { expect, test } from 'vitest'
import { memoryDocument } from '../../../../../test/support/memoryDocument.ts'
import { defaultCollections } from '../../../../shared/memory/classifyMemoryDocument.ts'
import { toMemorySummary } from '../../../../shared/memory/documentText.ts'
import { defaultFolderNames } from '../../../../shared/memory/workspaceLayout.ts'
import { glideBetween, readMapContents } from './mapContents.ts'
import { projectMemoryGraph } from './projectMemoryGraph.ts'

test('a new document moves its neighbours from where they were to where they belong', () => {
  const folders = defaultFolderNames
  const contents = (...paths: string[]) =>
    readMapContents(
      projectMemoryGraph(
        paths.map((path) => toMemorySummary(memoryDocument(path, ''))),
        { collections: defaultCollections(folders), folders },
      ),
    )
  // Reads the current state, which a glide changes in place. The result stays valid afterwards,
  // because x and y are copied and a glide assigns a new radius array instead of changing the old
  // one.
  const placesOf = ({ nodeOf, regions }: ReturnType<typeof contents>) => {
    const { x, y } = nodeOf.get('People/Ada.md')!
    return { x, y, radius: regions.find(({ id }) => id === 'person')!.radius }
  }
  const before = contents('People/Ada.md')
  const after = contents('People/Ada.md', 'People/Joanne.md')
  const end = placesOf(after)
  // Without a real difference between the maps, the checks below would pass even if the glide did
  // nothing.
  expect(end).not.toEqual(placesOf(before))

  // Must come before anything moves the second map, as its present places are taken as the
  // destination.
  const glide = glideBetween(before, after)
  glide(0)
  expect(placesOf(after)).toEqual(placesOf(before))
  glide(1)
  expect(placesOf(after)).toEqual(end)
})
