/*
 * Turns the proposed operations of a decision into readable text for MaintenanceDecisionDetail. A
 * task dismissal gets one fixed paragraph. Otherwise each operation becomes a list entry: added
 * text is rendered as Markdown with inert links, and other types are put into words by
 * operationText.
 */
import type { MaintenanceDecision } from '../../../../shared/records/maintenanceDecisions.ts'
import { MarkdownView } from '../../shell/reader/MarkdownView.tsx'
import { decisionDocumentLabel, operationText } from './decisionLabels.ts'
import styles from './MaintenanceDecisionDetail.module.css'

interface Props {
  decision: MaintenanceDecision
  /** The change dismisses a task. */
  isDismissal: boolean
}

/** What would be changed, in the user's words. */
export function DecisionOperationList({ decision, isDismissal }: Props) {
  const { proposedOperations } = decision
  // Checked first, so a dismissal never lists its operations, even if the decision carries some.
  if (isDismissal) {
    return (
      <p className={styles.change}>
        Dismiss this task. Its record and evidence are kept, and you can undo this change to reopen
        it.
      </p>
    )
  }
  // Document names appear only from two operations on, where the reader has to tell the targets
  // apart.
  return (
    <ul className={styles.changes}>
      {proposedOperations.map((operation, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a proposal never changes.
        <li key={index} className={styles.change}>
          {proposedOperations.length > 1 && (
            <strong>{decisionDocumentLabel(operation.documentId, decision)}</strong>
          )}
          {operation.type === 'append-addendum' ? (
            <MarkdownView markdown={operation.content} linkBehavior="inert" />
          ) : (
            <p>{operationText(operation, decision)}</p>
          )}
        </li>
      ))}
    </ul>
  )
}
