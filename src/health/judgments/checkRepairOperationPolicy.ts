/*
 * Decides whether a patch or link proposed by the AI stays within what the finding's rule permits.
 * applyOperation calls it before writing; passing returns nothing, and a breach throws a
 * ProductError. The limits come from RepairPolicyTable, and changedFields serves both this check
 * and the later write, so both mean the same fields.
 */
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { DescribedDocument, MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type { AdjudicationOperation } from '../../shared/records/healthAdjudication.ts'
import type { HealthFinding } from '../../shared/records/memoryHealth.ts'
import { calendarDateSchema } from '../../shared/records/scalars.ts'
import { canonicalFieldJson } from './canonicalFieldJson.ts'
import { addedLine } from './mergeRetainedStatusContext.ts'
import { type RepairPolicy, RepairPolicyTable } from './RepairPolicyTable.ts'

type PatchOperation = Extract<AdjudicationOperation, { type: 'patch' }>

/**
 * Compared exactly: 'active' passes, 'Active' does not.
 */
const knownStatuses =
  'active completed closed archived cancelled canceled paused on-hold inactive done'.split(' ')

/** Fails when the operation changes more than its finding allows. */
export function checkRepairOperationPolicy(
  { ruleId }: HealthFinding,
  document: MemoryDocument,
  operation: AdjudicationOperation,
  target?: DescribedDocument,
) {
  // A rule without an entry gives undefined, which equals no operation type, so it is refused here
  // too.
  const policy = RepairPolicyTable[ruleId]
  if (policy?.operation !== operation.type) {
    const message = 'This finding does not support that repair operation.'
    throw new ProductError('policy-blocked', message)
  }
  if (operation.type === 'link') checkLink(ruleId, document, target)
  if (operation.type === 'patch') checkPatch(policy, document, operation)
}

function checkLink(ruleId: string, document: MemoryDocument, target?: DescribedDocument) {
  // A decision leads from a meeting to a project. Any other link must start at a note, and a
  // document never links to itself.
  const isSupported =
    target !== undefined &&
    target.id !== document.id &&
    (ruleId === 'memory.decision.unpropagated'
      ? document.kind === 'meeting' && target.kind === 'project'
      : document.kind === 'note')
  if (isSupported) return
  const message = 'This relationship repair requires a supported current target.'
  throw new ProductError('policy-blocked', message)
}

function checkPatch(
  { fields, body }: RepairPolicy,
  document: MemoryDocument,
  operation: PatchOperation,
) {
  if (operation.addendum || !['person', 'project', 'note'].includes(document.kind))
    throw new ProductError('policy-blocked', 'This finding requires an ordinary memory patch.')
  // Unchanged fields that the AI repeats are not counted, so they neither break the limit nor pass
  // as a repair.
  const changed = Object.entries(changedFields(document, operation))
  if (changed.some(([field]) => !fields.includes(field))) {
    const message = 'The repair would change unrelated memory fields.'
    throw new ProductError('policy-blocked', message)
  }
  // A date field may be null, but a status may not: it has to be a known word.
  const isValid = ([field, value]: [string, unknown]) =>
    field === 'status'
      ? knownStatuses.some((status) => status === value)
      : value === null || calendarDateSchema.safeParse(value).success
  if (!changed.every(isValid))
    throw new ProductError('validation-failed', 'The repair contains invalid structured metadata.')
  // Where the body is preserved, a patch without a changed field would do nothing. A status repair
  // may change the body alone.
  if (body === 'preserve' && !changed.length) {
    const message = 'This metadata repair supplied no supported field change.'
    throw new ProductError('validation-failed', message)
  }
  if (body === 'status' && addedLine(document.markdown, operation.markdown) !== undefined) {
    const message = 'The repair would add text to the memory.'
    throw new ProductError('policy-blocked', message)
  }
}

/** The fields to which the patch gives another value. The AI repeats the others. */
export function changedFields({ frontmatter }: MemoryDocument, patch: PatchOperation) {
  // Missing and null compare equal, so null for an absent field is no change. The order of keys
  // does not matter either.
  const isChanged = ([field, value]: [string, unknown]) =>
    canonicalFieldJson(value) !== canonicalFieldJson(frontmatter[field])
  return Object.fromEntries(Object.entries(patch.frontmatter ?? {}).filter(isChanged))
}
