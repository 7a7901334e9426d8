import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import type { AdjudicationOperation } from '../../shared/records/healthAdjudication.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import { canonicalFieldJson } from './canonicalFieldJson.ts'
import { changedFields } from './checkRepairOperationPolicy.ts'
import { mergeRetainedStatusContext } from './mergeRetainedStatusContext.ts'

/**
 * The same for plans with one effect, in whatever words: what has failed once would fail again. A
 * patch needs the document that it changes.
 */
export function repairPlanIdentity(
  { ruleId }: HealthFinding,
  document: MemoryDocument | undefined,
  operations: AdjudicationOperation[],
) {
  const effects = operations.map((operation) => {
    if (operation.type !== 'patch' || !document) return operation
    const { type, documentId, markdown } = operation
    const body = mergeRetainedStatusContext(ruleId, document.markdown, markdown)
    return {
      type,
      documentId,
      fields: changedFields(document, operation),
      body: sha256Hex(body.replace(/\s+/g, ' ').trim()),
    }
  })
  return {
    identity: sha256Hex(canonicalFieldJson(effects)),
    summary: JSON.stringify(effects).slice(0, 4000),
  }
}
