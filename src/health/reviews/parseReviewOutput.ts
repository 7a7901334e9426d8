/*
 * Turns what the AI answered into judgments that may be acted on, and says for the rest what was
 * wrong. collectJudgments sorts the answer by document and calls back for each judgment; findFault
 * then checks it against the current revisions, and only one without a fault goes on to redact.
 * Redaction compares each text with the document it concerns: addresses and links found there
 * stay, others are replaced. The limit on the batch is shared with the grouping of documents and
 * the schema given to the AI.
 */
import * as z from 'zod'
import { cutText } from '../../shared/memory/cutText.ts'
import type { MemoryDocument } from '../../shared/memory/memoryDocument.ts'
import type { ProposedOperation } from '../../shared/records/maintenanceDecisions.ts'
import {
  type MemoryReviewJudgment,
  memoryReviewJudgmentSchema,
} from '../../shared/records/memoryReviews.ts'
import {
  type AdjudicationAnswer,
  collectJudgments,
  type JudgmentFault,
} from '../judgments/collectJudgments.ts'
import { isShownWhole } from './buildReviewPrompt.ts'

/** How many documents are reviewed at a time. */
export const mostInBatch = 10

/**
 * With io set to input, the schema describes what the AI has to send, before defaults are filled
 * in; a field with a default is therefore not required.
 */
export const jsonSchemaOfReview = () =>
  z.toJSONSchema(z.object({ judgments: z.array(memoryReviewJudgmentSchema).max(mostInBatch) }), {
    io: 'input',
  })

type Fault = JudgmentFault<'invalid-structured-output' | 'stale-evidence' | 'unsafe-operation'>

/** Takes from an answer the judgments that hold for these documents. `targets` are all that are reviewed. */
export function parseReviewOutput(
  answer: AdjudicationAnswer,
  documents: MemoryDocument[],
  targets: MemoryDocument[],
) {
  // The ids come from the documents of this batch alone, whereas findFault and redact get all
  // targets, because a judgment may rest on or change a document from another batch.
  const { judgments, ...faults } = collectJudgments(answer, {
    ids: documents.map(({ id }) => id),
    idField: 'targetDocumentId',
    schema: memoryReviewJudgmentSchema,
    // The check comes first and sees the texts as they were sent; redact runs only when there is
    // no fault.
    accept: (judgment) =>
      findFault(judgment, targets) ?? {
        accepted: redact(judgment, targets),
      },
  })
  return { judgments: [...judgments.values()], ...faults }
}

/** What is wrong with a judgment, if anything: it may rest on reviewed documents alone, and change only those. */
function findFault(judgment: MemoryReviewJudgment, targets: MemoryDocument[]): Fault | undefined {
  const { targetDocumentId, targetRevision, supportingDocumentIds, operations } = judgment
  // An id that is not under review gives undefined here, which equals no revision. One comparison
  // thus catches both unknown documents and outdated ones.
  const revisions = new Map(targets.map(({ id, revision }) => [id, revision]))
  if (!supportingDocumentIds.every((id) => revisions.has(id)))
    return { code: 'stale-evidence', issue: 'unknown supporting document' }
  if (revisions.get(targetDocumentId) !== targetRevision)
    return { code: 'stale-evidence', issue: 'unknown or stale target revision' }
  // An open judgment leaves the choice to the user, so a recommendation needs an operation that
  // carries it out. Without a recommendation it may stand with none.
  const isOpen = judgment.judgment === 'unresolved' || judgment.judgment === 'contradicted'
  if (isOpen && judgment.recommendation && !operations.length)
    return {
      code: 'invalid-structured-output',
      issue: 'recommendation without an in-app action',
    }
  // One judgment may change several documents, but each only once, since a second operation would
  // expect a revision that the first has already replaced.
  const changed = new Set<string>()
  for (const operation of operations) {
    const { documentId, expectedRevision, type } = operation
    const unsafe = (issue: string): Fault => ({ code: 'unsafe-operation', issue })
    if (changed.has(documentId)) return unsafe('multiple competing changes to one memory')
    changed.add(documentId)
    if (revisions.get(documentId) !== expectedRevision)
      return { code: 'stale-evidence', issue: 'operation outside current revisions' }
    if (type === 'link' && !revisions.has(operation.targetDocumentId))
      return unsafe('unknown link target')
    const document = targets.find(({ id }) => id === documentId)
    // A field that the document lacks is undefined, counts as whole and may be set. One whose JSON
    // exceeds 500 characters may not, as the AI saw only its beginning.
    const isCut = (name: string) => !isShownWhole(document?.frontmatter[name])
    if (type === 'update-fields' && Object.keys(operation.fields).some(isCut))
      return unsafe('change of a field that was shown in part')
    if (type === 'trash' && judgment.judgment === 'confirmed')
      return unsafe('ambiguous deletion proposed as confirmation')
  }
  return undefined
}

/**
 * What comes from the user's mailboxes must not get into the memory by the way. What a document holds
 * already is the user's.
 */
function redact(judgment: MemoryReviewJudgment, targets: MemoryDocument[]): MemoryReviewJudgment {
  // What is known is taken per document. An address from one note is still blacked out when an
  // operation would carry it into another that does not hold it.
  const { rationale, recommendation, operations, targetDocumentId } = judgment
  const redactFor = (documentId: string) => {
    const document = targets.find(({ id }) => id === documentId)
    const known = document ? JSON.stringify(document.frontmatter) + document.markdown : ''
    // Redacting comes before cutting: a cut through an address could leave a piece that the
    // pattern no longer recognises.
    return (text: string, longest: number) => cutText(redactText(text, known), longest)
  }
  // Rationale and recommendation are measured against the judged document, even where an operation
  // changes another one.
  const redactWords = redactFor(targetDocumentId)
  return {
    ...judgment,
    rationale: redactWords(rationale, 1000),
    recommendation: recommendation && redactWords(recommendation, 2000),
    operations: operations.map((operation) =>
      redactOperation(operation, redactFor(operation.documentId)),
    ),
  }
}

function redactOperation(
  operation: ProposedOperation,
  redactWords: (text: string, longest: number) => string,
): ProposedOperation {
  if (operation.type === 'append-addendum')
    return { ...operation, content: redactWords(operation.content, 2000) }
  if (operation.type !== 'update-fields') return operation
  // Only the values are redacted; the names of the fields stay as they are.
  const fields = Object.entries(operation.fields).map(([name, value]) => [
    name,
    redactWords(value, 1000),
  ])
  return { ...operation, fields: Object.fromEntries(fields) }
}

/**
 * Brackets, quotes, commas, semicolons and colons cannot be part of an address, so punctuation
 * around it stays in the sentence. The ending must be at least two letters of any script, which
 * needs the u flag in both patterns.
 */
const address = String.raw`[^\s@<>()[\]"',;:]{1,64}@[^\s@<>()[\]"',;:]{1,253}\.\p{L}{2,63}`
const addressPattern = new RegExp(address, 'gu')
/**
 * The link comes first and runs up to the next space, so an address within a link is not treated
 * separately.
 */
const resourceOrAddress = new RegExp(String.raw`\b(?:https?|mail)://\S*|${address}`, 'giu')

function redactText(text: string, known: string) {
  // Without any address match gives null, from which Set makes an empty set. The comparison is
  // exact: an address in other capitals than the note has is replaced.
  const addresses = new Set(known.match(addressPattern))
  return text.replace(resourceOrAddress, (found) => {
    if (!/^(?:https?|mail):/i.test(found))
      return addresses.has(found) ? found : '[account redacted]'
    // The sentence around a link may be another one.
    const [link] = /^.*[^\p{P}]\/?/u.exec(found)!
    // The note is searched for the link without its closing punctuation, but the whole find is
    // kept or replaced. A full stop right after an unknown link therefore disappears with it.
    return known.includes(link) ? found : '[resource redacted]'
  })
}
