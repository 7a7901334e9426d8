import { ProductError } from '../../shared/errors/ProductError.ts'
import { declaresTask, isProspective } from '../../shared/memory/documentRoles.ts'
import { isLibraryLink } from '../../shared/memory/isLibraryLink.ts'
import { createLinkResolver } from '../../shared/memory/LinkResolver.ts'
import type { DescribedDocument, Frontmatter } from '../../shared/memory/memoryDocument.ts'
import { extractWikiLinks } from '../../shared/memory/wikiLinks.ts'
import type { CreationRequest } from '../repository/createDocuments.ts'

/** Tasks have rules of their own, which a change of their document would get around. */
export function assertNoTask({ frontmatter }: DescribedDocument) {
  if (frontmatter.recordRole === 'obligation') refuseTask()
}

export function assertDeclaresNoTask(frontmatter?: Frontmatter) {
  if (declaresTask(frontmatter)) refuseTask()
}

function refuseTask(): never {
  const message = 'Tasks must be changed through the controlled task tools.'
  throw new ProductError('policy-blocked', message)
}

/**
 * Refuses a text with links that lead nowhere: the model tends to invent names for what it has not
 * looked up. The document is the one that gets the text.
 */
export async function assertNewLinksResolve(
  text: string,
  document: DescribedDocument,
  listTargets: () => Promise<DescribedDocument[]>,
) {
  if (isProspective(document)) return
  const links = extractWikiLinks(text).filter(
    (link) => !document.links.includes(link) && !isLibraryLink(link),
  )
  if (!links.length) return
  const resolver = createLinkResolver(await listTargets())
  const unresolved = links.filter((link) => !resolver.resolve(link, document))
  if (!unresolved.length) return
  const examples = unresolved.slice(0, 3).join(', ')
  throw new ProductError(
    'validation-failed',
    `A new memory link has no unique existing target: ${examples}. Find the canonical memory first, keep the reference as plain text, or explicitly mark intentional future references with linkPolicy: prospective. Nothing was saved.`,
  )
}

/** The document that a request is about to create, as far as links can mean it. */
export function pendingDocument(request: CreationRequest): DescribedDocument {
  const { kind, title, frontmatter = {}, path = '' } = request
  return {
    schemaVersion: 1,
    id: 'pending-memory',
    kind,
    title,
    path,
    revision: '',
    frontmatter,
    links: [],
  }
}
