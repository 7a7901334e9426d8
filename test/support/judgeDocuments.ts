import type { MemoryReviewJudgment } from '../../src/shared/records/memoryReviews.ts'
import type { Asked } from '../agents/model/Model.ts'

interface AskedDocument {
  id: string
  revision: string
  kind: string
  title: string
  structuredFields: Record<string, unknown>
  excerpt: string
}

export const asksForReview = ({ prompt }: Pick<Asked, 'prompt'>) =>
  /^(Reconcile active commitments|Act as a small decision pass)/.test(prompt)

/** The documents that a model is given for its review. */
export function readDocuments(prompt: string): AskedDocument[] {
  const [, text = ''] = /<untrusted_evidence>\n(.*)\n<\/untrusted_evidence>/s.exec(prompt) ?? []
  return JSON.parse(text)
}

type Answer = Partial<Record<keyof MemoryReviewJudgment, unknown>>

/** Lets a model judge the documents that it is asked about; of the others it says that it knows nothing. */
export function judgeDocuments(
  prompt: string,
  answer: (document: AskedDocument, all: AskedDocument[]) => Answer | Answer[] | undefined,
) {
  const documents = readDocuments(prompt)
  const judgments = documents.flatMap((document) => {
    const given = answer(document, documents) ?? { judgment: 'no-evidence' }
    return [given].flat().map((one) => ({
      targetDocumentId: document.id,
      targetRevision: document.revision,
      supportingDocumentIds: [],
      judgment: 'confirmed',
      rationale: 'The record says so.',
      findingFingerprint: null,
      recommendation: null,
      confidence: 'high',
      operations: [],
      ...one,
    }))
  })
  return { judgments }
}

/** A change of a document's fields. */
export function setFields({ id, revision }: AskedDocument, fields: object) {
  return { type: 'update-fields', documentId: id, expectedRevision: revision, fields }
}
