/*
 * Puts the transcript preview of a shared conversation next to a short list of facts about it.
 * Both parts draw on the same `preview`, and nothing here starts an import: that button is in
 * `ImportDock`.
 */
import type { ImportPreviewResult } from '../../../../shared/records/conversationImports.ts'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { ImportStateBadge } from './ImportStateBadge.tsx'
import { ImportTranscriptPreview } from './ImportTranscriptPreview.tsx'
import styles from './SharedConversation.module.css'

/** The conversation that a shared link leads to. */
export function SharedConversation({ shared }: { shared: ImportPreviewResult }) {
  const { source, preview } = shared
  // The same test as in `ImportTranscriptPreview`, with the same two texts. Change both together,
  // or the pill and the details will contradict each other.
  const isComplete = preview.extractionStatus === 'complete'
  return (
    <ScrollArea className={styles.conversation}>
      <ImportTranscriptPreview preview={preview} />
      <aside className={styles.details}>
        <h2>Import details</h2>
        <p>
          This creates a new local conversation without changing the original. The source URL is not
          stored.
        </p>
        <dl>
          <dt>Source</dt>
          <dd>{source.displayName}</dd>
          <dt>Visible messages</dt>
          <dd>{preview.messageCount.toLocaleString()}</dd>
          <dt>Reconstruction</dt>
          <dd>{isComplete ? 'Complete visible transcript' : 'Partial reconstruction'}</dd>
          <dt>Import state</dt>
          <dd>
            <ImportStateBadge state={preview.candidate.importState} />
          </dd>
        </dl>
      </aside>
    </ScrollArea>
  )
}
