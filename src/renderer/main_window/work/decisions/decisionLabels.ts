/*
 * Turns maintenance decisions and their proposed operations into text for the user. The functions
 * are pure and look everything up in the decision itself: file names come from its evidence
 * subjects, matched by document id. Operations have two wordings, a friendly one that shows file
 * or folder names and readable field labels, and an exact one that shows full paths and raw keys.
 */
import type {
  DecisionDisposition,
  MaintenanceDecision,
  ProposedOperation,
} from '../../../../shared/records/maintenanceDecisions.ts'
import { formatTime } from '../../shell/helpers/formatTime.ts'

/**
 * The Record type demands an entry for each disposition, so a new one doesn't compile until it has
 * a label here.
 */
export const dispositionLabels: Record<DecisionDisposition, string> = {
  pending: 'Needs decision',
  accepted: 'Change applied',
  'leave-as-is': 'Left unchanged',
  deferred: 'Reminder set',
  'resolved-elsewhere': 'Handled elsewhere',
  superseded: 'Replaced by a newer review',
  undone: 'Change undone',
}

/**
 * Both spellings of the next step get the same label. A key that isn't listed is shown as it is by
 * operationText.
 */
const fieldLabels: Record<string, string> = {
  status: 'Status',
  lifecycle: 'State',
  due: 'Due date',
  owed: 'Commitment',
  nextStep: 'Next step',
  next_step: 'Next step',
}

/** The document that a recommendation is mainly about. */
export const primaryDocumentId = ({ proposedOperations, evidenceSubjects }: MaintenanceDecision) =>
  proposedOperations[0]?.documentId ?? evidenceSubjects[0]?.documentId

/**
 * The path must begin with exactly "Journal/". False when the main document isn't among the
 * evidence subjects, as its path is then unknown.
 */
export function isAboutJournal(decision: MaintenanceDecision) {
  const documentId = primaryDocumentId(decision)
  return decision.evidenceSubjects.some(
    (subject) => subject.documentId === documentId && subject.path.startsWith('Journal/'),
  )
}

/**
 * The length check matters: every() is true for an empty list, so a decision without operations
 * would otherwise count as an addition.
 */
export const isAddition = ({ proposedOperations }: MaintenanceDecision) =>
  proposedOperations.length > 0 &&
  proposedOperations.every(({ type }) => type === 'append-addendum')

/**
 * A day's note has only its date for a title, which says nothing of what is recommended.
 * @param isReview The user should look at the note first.
 */
export function decisionTitle(decision: MaintenanceDecision, isReview = false) {
  const { title } = decision
  // The pattern tests only the shape. "2024-13-01" passes it, but Date.parse gives NaN for month
  // 13, so the title is returned untouched.
  const isDate = /^\d{4}-\d\d-\d\d$/.test(title)
  if (!isDate || Number.isNaN(Date.parse(`${title}T12:00:00Z`))) return title
  const date = formatTime(title, 'date')
  const isJournal = isAboutJournal(decision)
  if (isReview && isJournal) return `Review your ${date} journal note`
  const action = isAddition(decision) ? 'Add a note' : 'Review changes'
  // A false part is dropped before joining: an addition to a journal note gives "Add a note ·
  // Journal · <date>", and one to another note "Add a note · <date>".
  return [action, isJournal && 'Journal', date].filter(Boolean).join(' · ')
}

const pathOf = ({ evidenceSubjects }: MaintenanceDecision, documentId: string) =>
  evidenceSubjects.find((subject) => subject.documentId === documentId)?.path

/** The name of a document's file, as people know it. */
export function decisionDocumentLabel(documentId: string, decision: MaintenanceDecision) {
  // Splits at either kind of slash, so "Journal/2024-05-03.md" gives "2024-05-03.md", and the next
  // line takes off the extension.
  const name = pathOf(decision, documentId)?.split(/[\\/]/).at(-1)
  // Uses || rather than ??, so that an empty name gets the fallback as well as a missing path.
  return name?.replace(/\.md$/i, '') || 'the related note'
}

/** One proposed change in the user's words; an addition is shown as it would be written. */
export function operationText(operation: ProposedOperation, decision: MaintenanceDecision) {
  switch (operation.type) {
    case 'append-addendum':
      return operation.content
    case 'update-fields':
      return Object.entries(operation.fields)
        .map(([key, value]) => `${fieldLabels[key] ?? key}: ${value || 'Clear this value'}`)
        .join('; ')
    case 'link':
      return `Add a link to ${decisionDocumentLabel(operation.targetDocumentId, decision)}.`
    case 'move': {
      // Empty segments are dropped, so "Archive/2024/" still gives "2024". A destination without a
      // segment leaves undefined and gets the general wording.
      const folder = operation.destination.split(/[\\/]/).filter(Boolean).at(-1)
      return `Move this note to ${folder ?? 'the proposed folder'}.`
    }
    case 'trash':
      return 'Move this note to recoverable trash.'
  }
}

/** The same change with its paths and keys. */
export function describeDecisionOperation(
  operation: ProposedOperation,
  decision: MaintenanceDecision,
) {
  const path = pathOf(decision, operation.documentId) ?? 'this memory'
  switch (operation.type) {
    case 'append-addendum':
      return `Add to ${path}: ${operation.content}`
    case 'update-fields': {
      const fields = Object.entries(operation.fields).map(([key, value]) => `${key} → ${value}`)
      return `${path}: ${fields.join('; ')}`
    }
    case 'link': {
      const target = operation.targetDocumentId
      // Falls back to the raw document id when the target isn't among the evidence subjects.
      return `Link ${path} to ${pathOf(decision, target) ?? target}`
    }
    case 'move':
      return `Move ${path} to ${operation.destination}`
    case 'trash':
      return `Move ${path} to recoverable trash`
  }
}
