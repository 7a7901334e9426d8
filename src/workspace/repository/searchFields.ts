/*
 * Splits a document into the named texts that a search looks at, and gives each field its weight.
 * The field names come from the keys of the weight table, so a field added there must also be
 * filled by searchFields, or the types no longer fit.
 */
import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import {
  classifyArtifactRole,
  memoryLifecycle,
  memoryRecordRole,
  narrativeStatus,
} from '../../shared/memory/documentRoles.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'

/** What a search looks at, and how much a match there is worth. */
export const searchFieldWeights = {
  title: 5,
  tags: 3,
  headings: 2.5,
  relationships: 2,
  semantics: 1,
  body: 1,
}
export type SearchField = keyof typeof searchFieldWeights

export function searchFields(document: MemoryDocument): Record<SearchField, string> {
  const { title, path, frontmatter, markdown, links } = document
  // Takes one to six number signs at the start of a line, then white space: "## Next steps" gives
  // "Next steps", while "#tag" gives nothing.
  const headings = markdown.matchAll(/^#{1,6}\s+(.*)$/gm)
  const semantics = [
    memoryRecordRole(document),
    memoryLifecycle(document),
    classifyArtifactRole(path, frontmatter),
    narrativeStatus(document),
  ]
  return {
    title,
    tags: textList(frontmatter.tags).join(' '),
    headings: Array.from(headings, ([, heading]) => heading).join(' '),
    relationships: [
      ...links,
      ...textList(frontmatter.people),
      ...textList(frontmatter.projects),
    ].join(' '),
    semantics: semantics.filter(Boolean).join(' '),
    // A picture inside the text would count as thousands of words.
    body: markdown.replace(/;base64,[A-Za-z0-9+/=]+/g, ' '),
  }
}
