import { ProductError } from '../../shared/errors/ProductError.ts'
import { isLeftAlone } from '../../shared/health/isLeftAlone.ts'
import { scopeOfDocuments } from '../../shared/health/scopeOfDocuments.ts'
import { linkKey } from '../../shared/health/textKeys.ts'
import { isProspective } from '../../shared/memory/documentRoles.ts'
import type { DescribedDocument } from '../../shared/memory/memoryDocument.ts'
import {
  missingLinkFingerprint,
  referenceGroupRevision,
} from '../../shared/node/health/findingIdentity.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import type { MemoryRepository } from '../../workspace/repository/MemoryRepository.ts'

/**
 * All documents that link to the missing target of a finding, which names the first hundred alone.
 * Fails when they are no longer those that the finding was about.
 */
export function referringDocuments(memory: MemoryRepository, finding: HealthFinding) {
  const belongs = (link: string, document: DescribedDocument) =>
    !memory.resolveLink(link, document) &&
    missingLinkFingerprint(finding.scope, linkKey(link, document.path)) === finding.fingerprint
  // The same that the rule counts.
  const documents = memory
    .snapshot()
    .filter((document) => !isLeftAlone(document) && !isProspective(document))
    .filter((document) => document.links.some((link) => belongs(link, document)))
    .filter((document) => scopeOfDocuments([document]) === finding.scope)
  if (referenceGroupRevision(documents) !== finding.groupRevision)
    throw new ProductError('conflict', 'The affected link group changed during review.')
  return { documents, belongs }
}
