/*
 * Checks the order of search results in a small memory where three documents mention the same
 * name.
 */
import { expect, test } from 'vitest'
import { openMemory } from '../../../test/support/openMemory.ts'

test('a document comes first when the text begins its title, however often others name it', async () => {
  const { memory } = await openMemory({
    'People/Mara Lindqvist.md': 'Knows the harbor.',
    'Meetings/Mara Lindqvist and Ada.md': 'On the depot.',
    'Meetings/Lunch with Mara.md': '---\ntags: [mara]\n---\n[[Mara Lindqvist|Mara]] and Mara.',
  })
  const titles = async (text: string) => (await memory.search({ text })).map(({ title }) => title)
  const named = ['Mara Lindqvist', 'Mara Lindqvist and Ada', 'Lunch with Mara']
  expect((await titles('mara')).slice(0, 3)).toEqual(named)
  // No title begins with "lunch mara", so here the order comes from the word search and not from
  // the title rule.
  expect((await titles('lunch mara'))[0]).toBe('Lunch with Mara')
})
