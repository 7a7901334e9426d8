import { asMap } from '../../shared/asMap.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import { isLeftAlone } from '../../shared/health/isLeftAlone.ts'
import { textList } from '../../shared/memory/classifyMemoryDocument.ts'
import { setFrontmatterFields } from '../../shared/memory/editFrontmatter.ts'
import { readFrontmatter } from '../../shared/memory/frontmatter.ts'
import { linkPath } from '../../shared/memory/linkPath.ts'
import type { Frontmatter, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { replaceLinks } from '../../shared/memory/replaceLinks.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'

interface Consolidation {
  documents: MemoryDocument[]
  retainedPath: string
  /** The new text of the retained document, when the copies differ. */
  retainedBody?: string
  /** How many documents may change. */
  most: number
}

/**
 * Makes one document of several. The others go to the trash, links to them lead to the one that
 * stays, and it remembers their names and fields.
 */
export async function consolidateCopies(
  memory: MemoryRepository,
  { documents, retainedPath, retainedBody, most }: Consolidation,
) {
  const retained = documents.find(({ path }) => path === retainedPath)
  if (!retained) throw new ProductError('validation-failed', 'The retained memory is missing.')
  const removed = documents.filter((document) => document !== retained)
  const removedPaths = new Set(removed.map(({ path }) => path))
  await assertNoFileLinks(memory, removed)

  const referring = new Map<string, MemoryDocument>()
  for (const { id } of removed) {
    const { items } = await memory.listRelationships(id)
    for (const { document, directions } of items)
      if (directions.includes('backlink')) referring.set(document.path, document)
  }
  referring.delete(retained.path)
  // The names that the retained document takes over lead there from the others.
  const changed = [...referring.values()].filter(
    (document) => !removedPaths.has(document.path) && !isLeftAlone(document),
  )
  assertWithinLimit(changed.length + documents.length, most)

  const withNewLinks = (document: MemoryDocument) => (text: string) =>
    replaceLinks(text, (target) => {
      const found = memory.resolveLink(target, document)
      if (!found || !removedPaths.has(found.path)) return target
      return target === found.id ? retained.id : linkPath(retained.path)
    })
  const retain = (text: string) => {
    const { bodyOffset } = readFrontmatter(text)
    const body = retainedBody === undefined ? text : text.slice(0, bodyOffset) + retainedBody
    return setFrontmatterFields(withNewLinks(retained)(body), mergedFields(retained, documents))
  }
  await memory.repairTexts([
    { path: retained.path, expectedRevision: retained.revision, renew: retain },
    ...changed.map((document) => ({
      path: document.path,
      expectedRevision: document.revision,
      renew: withNewLinks(document),
    })),
  ])
  for (const { id, revision } of removed) await memory.trash(id, revision)
}

/** Only links in double brackets can be led elsewhere: `[the plan](Plan%202.md)` would be broken. */
async function assertNoFileLinks(memory: MemoryRepository, removed: MemoryDocument[]) {
  const names = removed
    .map(({ path }) => path.slice(path.lastIndexOf('/') + 1))
    .flatMap((name) => [name, name.replaceAll(' ', '%20'), encodeURI(name)])
  const hasFileLink = ({ markdown }: MemoryDocument) =>
    names.some((name) => markdown.includes(name)) &&
    markdown
      .split('](')
      .slice(1)
      .some((text) => names.some((name) => text.split('\n', 1)[0]!.includes(name)))
  for await (const batch of memory.readByBatch(memory.snapshot())) {
    const linking = batch.find(hasFileLink)
    if (!linking) continue
    const message = `${linking.path} links to the file of a copy. Change that link before you combine the copies.`
    throw new ProductError('unsupported', message)
  }
}

/** A repair of many documents keeps the user from saving, so it never begins by itself. */
export function assertWithinLimit(documents: number, most: number) {
  if (documents <= most) return
  const message =
    'This repair exceeds the bounded file limit. Split the duplicate group before retrying.'
  throw new ProductError('unsupported', message, { documents, most })
}

/** What the retained document keeps of all: their names, their ids, and the fields of each. */
function mergedFields(retained: MemoryDocument, documents: MemoryDocument[]): Frontmatter {
  const names = documents.flatMap(({ path, title, frontmatter }) => [
    path,
    path.slice(path.lastIndexOf('/') + 1).replace(/\.md$/i, ''),
    title,
    ...textList(frontmatter.aliases),
    ...textList(frontmatter.importedSourcePath),
    ...textList(frontmatter.alias),
    ...textList(asMap(frontmatter.importProvenance)?.originalPath),
  ])
  const ids = documents.flatMap(({ id, frontmatter }) => [
    id,
    ...textList(frontmatter.consolidatedIds),
  ])
  const copies = documents.flatMap(({ path, revision, frontmatter }) => {
    const { consolidatedCopies, ...fields } = frontmatter
    const earlier = Array.isArray(consolidatedCopies) ? consolidatedCopies : []
    return [...earlier, { path, revision, frontmatter: fields }]
  })
  return {
    aliases: [...new Set(names)],
    consolidatedIds: [...new Set(ids)].filter((id) => id !== retained.id),
    consolidatedCopies: copies,
  }
}
