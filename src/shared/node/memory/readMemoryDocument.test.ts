import { expect, test } from 'vitest'
import { defaultCollections } from '../../memory/classifyMemoryDocument.ts'
import { toIndexedDocument } from '../../memory/indexedDocument.ts'
import { createLinkResolver } from '../../memory/LinkResolver.ts'
import { replaceLinks } from '../../memory/replaceLinks.ts'
import { defaultFolderNames } from '../../memory/workspaceLayout.ts'
import { readMemoryDocument } from './readMemoryDocument.ts'

const manifest = {
  collections: defaultCollections(defaultFolderNames),
  folders: defaultFolderNames,
}

const lines = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index)).join('\n')
const tooDeep = 'The front matter is nested too deeply.'
const tooMany = 'The front matter has too many parts to be read.'

// Each of these ended the process, failed the whole memory, or held it up for minutes.
test.each([
  ['nested maps', lines(3500, (depth) => `${' '.repeat(depth)}a:`), tooDeep],
  ['nested lists', '- '.repeat(20_000), tooDeep],
  ['nested brackets', `a: ${'['.repeat(50_000)}`, tooDeep],
  ['nested keys', '? '.repeat(400), tooDeep],
  ['a line of megabytes', `a: ${'word '.repeat(4_000_000)}end`, undefined],
  ['many keys', lines(100_000, (index) => `k${index}: !x 1`), tooMany],
  ['many anchors', lines(100_000, (index) => `k${index}: &a${index} 1`), tooMany],
  ['many aliases', `a: &a 1\n${lines(100_000, (index) => `k${index}: *a`)}`, tooMany],
  [
    'aliases of a long text',
    `a: &a "${'x'.repeat(100_000)}"\n${lines(90, (index) => `k${index}: *a`)}`,
    'The front matter repeats too much by its aliases.',
  ],
  [
    'a long path of origin',
    `importProvenance:\n  originalPath: ${'a/'.repeat(500_000)}b`,
    undefined,
  ],
])('a document stays readable beside front matter with %s', (_, block, problem) => {
  const text = `---\n${block}\n---\n[[Ada]]${'[['.repeat(500_000)}`
  const { document, parsed } = readMemoryDocument('Notes/A.md', text, manifest, () => 'a')
  const { links, frontmatterProblems } = toIndexedDocument(document, text, parsed.diagnostics)
  expect({ links, problem: frontmatterProblems?.[0]?.message }).toEqual({ links: ['Ada'], problem })
  expect(createLinkResolver([document]).resolve('Notes/A')).toBe(document)
  expect(replaceLinks(text, () => 'Bea').includes('[[Bea|Ada]]')).toBe(true)
})
