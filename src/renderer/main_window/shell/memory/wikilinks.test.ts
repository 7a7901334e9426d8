/*
 * Checks that a rewritten wikilink shows the right words and that its address, read back, gives
 * the target it was made from.
 */
import { expect, test } from 'vitest'
import { readLinkAddress, rewriteWikilinks } from './wikilinks.ts'

test.each([
  ['[[People/Alice|Alice]]', 'Alice', { memory: 'People/Alice' }],
  ['[[People/Alice#Contact]]', 'People/Alice', { memory: 'People/Alice' }],
  ['[[People/Alice\\|Alice]]', 'Alice', { memory: 'People/Alice' }],
  ['[[Zoë :) & Co]]', 'Zoë :) & Co', { memory: 'Zoë :) & Co' }],
  ['[[library:abc]]', 'library:abc', { library: 'abc' }],
])('%s leads to its target', (wikilink, words, target) => {
  const [, shown, address] = /^\[(.*?)\]\((.*)\)$/.exec(rewriteWikilinks(wikilink).markdown)!
  expect(shown).toBe(words)
  // A raw space or bracket could end a Markdown address early, so "Zoë :) & Co" must arrive
  // encoded.
  expect(address).not.toMatch(/[ ()]/)
  expect(readLinkAddress(address!)).toEqual(target)
})
