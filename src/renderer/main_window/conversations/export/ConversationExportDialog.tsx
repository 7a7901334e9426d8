/*
 * Renders a modal form that picks what to export, starts or cancels the export and shows its
 * outcome. The hook supplies the catalog, the progress and the texts, while the dialog itself
 * keeps the scope and the chosen ids. Those ids live above the paged list, so they survive
 * searching, paging and a switch of the scope. The catalog has to arrive before anything can be
 * saved, and the close controls stay disabled while an export runs.
 */
import { useId, useState } from 'react'
import {
  AppDialog,
  DialogBody,
  DialogFooter,
  DialogHeader,
} from '../../shell/elements/AppDialog.tsx'
import { Button } from '../../shell/elements/Button.tsx'
import { Checkbox } from '../../shell/elements/Checkbox.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { SearchField } from '../../shell/elements/SearchField.tsx'
import { SegmentedControl } from '../../shell/elements/SegmentedControl.tsx'
import { StatusPill } from '../../shell/elements/StatusPill.tsx'
import styles from './ConversationExportDialog.module.css'
import { useConversationExport } from './useConversationExport.ts'

/**
 * Rows on one page of the choice list: 60 matches make pages of 25, 25 and 10.
 */
const pageSize = 25
const scopes = [
  { value: 'all', label: 'All conversations, including archived' },
  { value: 'selected', label: 'Choose conversations' },
] as const

/** Saves conversations to a file for another workspace. */
export function ConversationExportDialog({ onClose }: { onClose: () => void }) {
  const titleId = useId()
  const { catalog, isExporting, result, failure, save, cancel } = useConversationExport()
  const [scope, setScope] = useState<'all' | 'selected'>('all')
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  // Before the catalog is read, 'all' counts as 0. For 'selected' the count includes chosen rows
  // that the search or the page hides at the moment.
  const count = scope === 'all' ? (catalog?.length ?? 0) : chosen.size
  // An empty catalog is not busy: the scope can still be switched, and only the count of 0 blocks
  // saving.
  const isBusy = catalog === null || isExporting

  const choose = (conversationId: string, isChosen: boolean) => {
    // React compares state by identity, so the change goes into a copy; altering the old set in
    // place would not render the checkbox again.
    const next = new Set(chosen)
    if (isChosen) next.add(conversationId)
    else next.delete(conversationId)
    setChosen(next)
  }

  return (
    <AppDialog ariaLabelledBy={titleId} closeDisabled={isExporting} onRequestClose={onClose}>
      <DialogHeader
        title="Export conversations"
        titleId={titleId}
        closeLabel="Close export"
        closeDisabled={isExporting}
        onClose={onClose}
      >
        Save a portable copy to import into another Tavrin workspace. The file contains private
        messages; store it securely.
      </DialogHeader>
      <DialogBody>
        <SegmentedControl
          label="Conversations to export"
          options={scopes}
          value={scope}
          disabled={isBusy}
          onChange={setScope}
        />
        {scope === 'selected' && catalog && (
          <ConversationChoice
            catalog={catalog}
            chosen={chosen}
            disabled={isExporting}
            onChoose={choose}
          />
        )}
        <p className={styles.note}>
          Attachment references are retained; original files and AI sign-ins are not included. Trash
          is included in full backups only.
        </p>
        {catalog === null && <p role="status">Loading conversations…</p>}
        {catalog?.length === 0 && !failure && <p role="status">No conversations to export yet.</p>}
        {failure && <Notice tone="danger">{failure}</Notice>}
        {result && <Notice tone="good">{result}</Notice>}
      </DialogBody>
      <DialogFooter>
        <span className={styles.count}>{count.toLocaleString()} selected</span>
        {isExporting && <Button onClick={cancel}>Cancel export</Button>}
        <Button
          kind="primary"
          busy={isExporting}
          disabled={isBusy || count === 0}
          onClick={() =>
            save(scope === 'all' ? { scope } : { scope, conversationIds: [...chosen] })
          }
        >
          {isExporting ? 'Exporting…' : 'Save export'}
        </Button>
      </DialogFooter>
    </AppDialog>
  )
}

interface ChoiceProps {
  /**
   * Derived from the hook, so it follows the response type of the channel. Null is excluded
   * because the dialog renders the list only once the catalog is there.
   */
  catalog: NonNullable<ReturnType<typeof useConversationExport>['catalog']>
  chosen: ReadonlySet<string>
  disabled: boolean
  onChoose: (conversationId: string, isChosen: boolean) => void
}

/**
 * Filters the whole catalog and then cuts one page from the matches, so a search also reaches
 * conversations on other pages. Search and page start afresh when the scope goes to 'all' and
 * back, since that unmounts the list.
 */
function ConversationChoice({ catalog, chosen, disabled, onChoose }: ChoiceProps) {
  const [search, setSearch] = useState('')
  const [page, setPage] = useState(0)
  const wanted = search.toLocaleLowerCase()
  const matches = catalog.filter(({ title }) => title.toLocaleLowerCase().includes(wanted))
  // One to 25 matches give one page and 26 give two, which is when the pager appears. Pages count
  // from 0 here and from 1 in the label.
  const pages = Math.ceil(matches.length / pageSize)
  return (
    <fieldset className={styles.choice} disabled={disabled}>
      <SearchField
        label="Search conversations to export"
        placeholder="Search conversations"
        value={search}
        onChange={(text) => {
          // A new search can have fewer pages than the one on show. On page index 3 the slice
          // starts at row 75, so a search with 10 matches would look empty without the return to
          // the first page.
          setSearch(text)
          setPage(0)
        }}
      />
      <ul>
        {matches
          .slice(page * pageSize, (page + 1) * pageSize)
          .map(({ conversationId, title, archived }) => (
            <li key={conversationId}>
              <Checkbox
                label={title}
                checked={chosen.has(conversationId)}
                onChange={(event) => onChoose(conversationId, event.target.checked)}
              />
              {archived && <StatusPill>Archived</StatusPill>}
            </li>
          ))}
      </ul>
      {pages > 1 && (
        <nav aria-label="Export selection pages" className={styles.pages}>
          <Button small disabled={page === 0} onClick={() => setPage(page - 1)}>
            Previous
          </Button>
          <span>
            Page {page + 1} of {pages}
          </span>
          <Button small disabled={page + 1 >= pages} onClick={() => setPage(page + 1)}>
            Next
          </Button>
        </nav>
      )}
    </fieldset>
  )
}
