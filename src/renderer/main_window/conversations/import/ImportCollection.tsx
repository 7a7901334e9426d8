/*
 * Renders an open collection in two panes: a list with search, scope and checkboxes, and the
 * transcript of the focused conversation. Selection and focus are independent, so previewing a
 * conversation does not mark it for import. The listing state sits in the choice store, whose
 * methods delay searches and fetch pages; the components here read it and pass events on.
 */
import { MessagesSquare } from 'lucide-react'
import type {
  ImportCandidate,
  ImportScope,
} from '../../../../shared/records/conversationImports.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { EmptyState } from '../../shell/elements/EmptyState.tsx'
import { LoadingPanel } from '../../shell/elements/LoadingPanel.tsx'
import { Picker } from '../../shell/elements/Picker.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { SearchField } from '../../shell/elements/SearchField.tsx'
import { VirtualList } from '../../shell/elements/VirtualList.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import styles from './ImportCollection.module.css'
import { ImportStateBadge } from './ImportStateBadge.tsx'
import { ImportTranscriptPreview } from './ImportTranscriptPreview.tsx'
import { useImport } from './ImportVisit.ts'
import { importDateText } from './importTexts.ts'

/**
 * The values go into the request as they are. The division by age and archive happens behind the
 * bridge and not in this view.
 */
const scopes: { value: ImportScope; label: string }[] = [
  { value: 'recent', label: 'Recent · 90 days' },
  { value: 'older', label: 'Older' },
  { value: 'archived', label: 'Archived' },
  { value: 'all', label: 'All' },
]

/** The conversations of one collection, and one of them beside the list. */
export function ImportCollection() {
  const { choice } = useImport()
  // Loaded rows stay visible while a new search runs, and the loading panel appears only when
  // there are none. The empty state also requires a page, so a failed first request does not claim
  // that the collection is empty.
  const { scope, search, isListing, candidates, selection, page } = choice.use()
  // 'Select all' compares with the loaded rows: 50 of 50 chosen shows it checked, and after 50
  // more are loaded it is unchecked, since 50 is not 100. The check for an empty list is needed
  // because 0 of 0 would otherwise count as all.
  return (
    <div className={styles.collection}>
      <div className={styles.choice}>
        <div className={styles.filters}>
          <SearchField
            label="Search conversations in this collection"
            placeholder="Search conversations"
            maxLength={120}
            value={search}
            onChange={(text) => choice.search(text)}
          />
          <Picker
            label="Conversation lifecycle"
            hiddenLabel
            options={scopes}
            value={scope}
            onChange={(next) => choice.showScope(next)}
          />
        </div>
        <div className={styles.selection}>
          <Checkbox
            label="Select all"
            disabled={candidates.length === 0}
            checked={candidates.length > 0 && selection.size === candidates.length}
            onChange={(event) => choice.selectAll(event.target.checked)}
          />
          <span role="status">{selection.size.toLocaleString()} selected</span>
        </div>
        <div className={styles.list}>
          {candidates.length > 0 && (
            <VirtualList
              label="Conversations"
              items={candidates}
              rowHeight={60}
              getKey={(candidate) => candidate.externalConversationId}
              renderRow={(candidate) => <CandidateRow candidate={candidate} />}
            />
          )}
          {candidates.length === 0 && isListing && (
            <LoadingPanel>Cataloging this collection…</LoadingPanel>
          )}
          {candidates.length === 0 && !isListing && page && <NothingListed />}
          {page?.nextCursor && (
            <Button
              className={styles.more}
              busy={isListing}
              disabled={isListing}
              onClick={() => choice.loadMore()}
            >
              Load 50 more
            </Button>
          )}
        </div>
      </div>
      <FocusedConversation />
    </div>
  )
}

function NothingListed() {
  const { choice } = useImport()
  const { scope, search } = choice.use()
  // The widest scope leaves nothing more to show, so the hint and the button are offered only in
  // the narrower ones, where the scope itself may hide conversations.
  const isWhole = scope === 'all'
  return (
    <EmptyState
      title={search ? 'No matching conversations' : 'No conversations here'}
      text={isWhole ? undefined : 'Others may be older or archived.'}
      actionLabel={isWhole ? undefined : 'Show all'}
      onAction={() => choice.showScope('all')}
    />
  )
}

function CandidateRow({ candidate }: { candidate: ImportCandidate }) {
  const { externalConversationId: id, title, lastActivityAt, archived, importState } = candidate
  const { choice } = useImport()
  const isSelected = choice.use(({ selection }) => selection.has(id))
  // The focus is set before the transcript is asked for, so the row is marked at once and not only
  // when the preview arrives.
  const isFocused = choice.use(({ focusedId }) => focusedId === id)
  const format = useTimeFormat()
  // The checkbox stands beside the button and not inside it, so a tick selects without opening the
  // preview, and a click on the row previews without selecting.
  return (
    <>
      <Checkbox
        label={<span className="visuallyHidden">Select {title}</span>}
        checked={isSelected}
        onChange={(event) => choice.select(id, event.target.checked)}
      />
      <button
        type="button"
        aria-current={isFocused || undefined}
        className={styles.row}
        onClick={() => choice.focus(id)}
      >
        <strong dir="auto">{title}</strong>
        <small>
          {importDateText(lastActivityAt, format)} · {archived ? 'Archived' : 'Active'}
        </small>
        <ImportStateBadge state={importState} />
      </button>
    </>
  )
}

function FocusedConversation() {
  const { choice } = useImport()
  const { preview, isPreviewing } = choice.use()
  // A preview that is there wins over the loading flag, so a transcript that is read again after
  // an import stays in view. The key mounts the preview anew for another conversation, so none of
  // its local state carries over.
  return (
    <ScrollArea className={styles.preview}>
      {preview ? (
        <ImportTranscriptPreview key={preview.candidate.externalConversationId} preview={preview} />
      ) : isPreviewing ? (
        <LoadingPanel>Loading transcript…</LoadingPanel>
      ) : (
        <EmptyState
          icon={<MessagesSquare size={24} strokeWidth={1.5} />}
          title="Select a conversation"
        />
      )}
    </ScrollArea>
  )
}
