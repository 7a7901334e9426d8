/*
 * Shows the large mail dialog: tabs and filters over a list, and beside it the open thread with
 * its reply. The selection and the sort order belong to the caller, while the chosen tab and
 * account live here. The thread view puts its reply editor into a shared ref, and changes of tab,
 * account or thread, like closing, go through the guarded leave that was given this ref. When the
 * open mail is dismissed, or its draft is cleared in the drafts tab, useAdvance chooses a
 * neighbour from the list and moves the focus once the selection has changed.
 */
import { X } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import {
  sortEmailTriageItems,
  type TriageOrder,
} from '../../../../shared/mail/sortEmailTriageItems.ts'
import type { EmailTriageRecord, EmailTriageView } from '../../../../shared/records/emailTriage.ts'
import { AppDialog } from '../../shell/elements/AppDialog.tsx'
import { ConfirmDialog } from '../../shell/elements/ConfirmDialog.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { Notice } from '../../shell/elements/Notice.tsx'
import { ScrollArea } from '../../shell/elements/ScrollArea.tsx'
import { TabPanel, Tabs } from '../../shell/elements/Tabs.tsx'
import { EmailFilterControls } from './EmailFilterControls.tsx'
import styles from './EmailReviewSheet.module.css'
import { EmailThreadGroups } from './EmailThreadGroups.tsx'
import { EmailThreadView } from './EmailThreadView.tsx'
import type { ReplyEditor } from './ReplyEditor.ts'
import { useGuardedLeave } from './useGuardedLeave.ts'

interface Props {
  view: EmailTriageView
  selectedId: string | null
  onSelect: (threadId: string | null) => void
  order: TriageOrder
  onOrder: (order: TriageOrder) => void
  /** The view is to be read again. */
  onChanged: () => void
  onClose: () => void
}

/**
 * The ids are also the keys of the view's record lists, since the sheet reads view[tab]. A new tab
 * needs a list of that name in the view.
 */
const EmailReviewTabs = [
  { id: 'items', label: 'Attention', empty: 'No attention items in this view.' },
  { id: 'drafts', label: 'Drafts', empty: 'No local drafts.' },
  { id: 'dismissed', label: 'Dismissed', empty: 'No dismissed threads.' },
] as const
type TabId = (typeof EmailReviewTabs)[number]['id']

const idOf = ({ thread }: EmailTriageRecord) => thread.threadId

/** All mail that was reviewed: the list, and beside it the mail that is open with its reply. */
export function EmailReviewSheet(props: Props) {
  const { view, selectedId, onSelect, order, onOrder, onChanged, onClose } = props
  const [tab, setTab] = useState<TabId>('items')
  // As long as this is empty, the filter below lets the records of every account through.
  const [accountId, setAccountId] = useState('')
  const editor = useRef<ReplyEditor>(null)
  const { leave, close, failure, question } = useGuardedLeave(editor, onClose)

  const ofAccount = view[tab].filter(({ thread }) => !accountId || thread.accountId === accountId)
  const shown = sortEmailTriageItems(ofAccount, order)
  // Searches all three lists, not just the shown one, so the open mail stays open when a new view
  // has moved it from one list to another. If a thread is in several, the record from items wins,
  // then the dismissed one.
  const selected = [...view.items, ...view.dismissed, ...view.drafts].find(
    (record) => idOf(record) === selectedId,
  )
  const { places, advance } = useAdvance(shown, selectedId, onSelect)

  // The thread view is keyed by its thread, so another choice unmounts the old view, whose editor
  // then saves, and mounts one with an editor of its own. Clearing a draft leads on to the next
  // mail in the drafts tab; in the other tabs the mail stays open.
  return (
    <AppDialog
      ariaLabel="Email review"
      size="large"
      className={styles.sheet}
      onRequestClose={close}
    >
      <header className={styles.head}>
        <h2>Email</h2>
        <Tabs
          name="email"
          label="Email views"
          tabs={EmailReviewTabs}
          chosen={tab}
          onChoose={(next) =>
            leave(() => {
              setTab(next)
              // Pressing the tab that is already chosen keeps the open mail; a real change closes
              // it.
              if (next !== tab) onSelect(null)
            })
          }
        />
        <IconButton label="Close email review" icon={<X size={18} />} onClick={close} />
      </header>
      {failure && (
        <Notice tone="danger" className={styles.failure}>
          {failure}
        </Notice>
      )}
      <TabPanel name="email" chosen={tab} className={styles.panes}>
        <div className={styles.list}>
          <EmailFilterControls
            accounts={view.accounts}
            accountId={accountId}
            onAccount={(next) =>
              leave(() => {
                setAccountId(next)
                // The open mail may belong to an account that the list no longer shows.
                onSelect(null)
              })
            }
            order={order}
            onOrder={onOrder}
          />
          <ScrollArea
            ref={places.list}
            role="region"
            aria-label="Email threads"
            className={styles.threads}
          >
            <EmailThreadGroups
              view={view}
              records={shown}
              subject={`${tab} ${accountId} ${order}`}
              selectedId={selectedId}
              onOpen={(threadId) => leave(() => onSelect(threadId))}
            />
            {shown.length === 0 && (
              <p className={styles.empty}>{EmailReviewTabs.find(({ id }) => id === tab)!.empty}</p>
            )}
          </ScrollArea>
        </div>
        <section
          ref={places.detail}
          aria-label="Selected email"
          tabIndex={-1}
          className={styles.detail}
        >
          {selected ? (
            <EmailThreadView
              key={selectedId}
              threadId={idOf(selected)}
              isDismissed={view.dismissed.some((record) => idOf(record) === selectedId)}
              editorRef={editor}
              onChanged={onChanged}
              onDismissed={() => advance(idOf(selected))}
              onDraftCleared={() => tab === 'drafts' && advance(idOf(selected))}
            />
          ) : (
            <p className={styles.empty} role="status">
              {shown.length > 0 ? 'Select an email to review it.' : 'No emails left in this view.'}
            </p>
          )}
        </section>
      </TabPanel>
      {question && (
        <ConfirmDialog
          title="Discard your unsaved draft changes?"
          actionLabel="Discard changes"
          onConfirm={question.discard}
          onClose={question.keep}
        >
          Your last changes to the reply could not be saved. You can still copy them.
        </ConfirmDialog>
      )}
    </AppDialog>
  )
}

/** Leads on to the next mail when one has left the list, with the keyboard's focus. */
function useAdvance(
  shown: EmailTriageRecord[],
  selectedId: string | null,
  onSelect: Props['onSelect'],
) {
  const list = useRef<HTMLDivElement>(null)
  const detail = useRef<HTMLElement>(null)
  // Set by advance alone, so a mail that the user opens by hand doesn't move the focus.
  const hasAdvanced = useRef(false)
  /** The list as it last held the open mail: it may be read again before the answer is there. */
  const order = useRef<string[]>([])
  // The thread view calls advance after an await, from a render that may be old by then. This ref
  // gives it the present list and choice instead of those its closure saw.
  const latest = useRef({ shown, selectedId })
  // Runs after every render, and before the browser paints. The order is replaced only by a list
  // that still holds the open mail: with B open in A, B, C, a new list of A, C leaves A, B, C
  // remembered, and B's place is still known.
  useLayoutEffect(() => {
    latest.current = { shown, selectedId }
    const ids = shown.map(idOf)
    if (selectedId && ids.includes(selectedId)) order.current = ids
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the focus follows the choice.
  useEffect(() => {
    if (!hasAdvanced.current) return
    hasAdvanced.current = false
    // Looks for the row marked as pressed. When there is none, as after the last mail has gone,
    // the detail section takes the focus, which its tabIndex of -1 allows.
    const row = list.current!.querySelector<HTMLElement>('[aria-pressed="true"]')
    const target = row ?? detail.current!
    target.focus({ preventScroll: true })
    // The focus was told not to scroll, so the whole list item is brought into view here, with the
    // least movement.
    row?.closest('li')?.scrollIntoView({ block: 'nearest' })
  }, [selectedId])

  const advance = (threadId: string) => {
    const place = order.current.indexOf(threadId)
    // Nothing happens for a mail that was never in the remembered list, or when the user has
    // opened another one during the wait.
    if (place < 0 || latest.current.selectedId !== threadId) return
    const present = new Set(latest.current.shown.map(idOf))
    const isThere = (id: string) => present.has(id)
    // Takes the nearest mail after the one that left, else the nearest before it, else none. From
    // A, B, C, D with B open and C gone too, it goes to D; with D open, to C if that is still
    // there. The slices leave out the mail itself, which may still be in the shown list because
    // the new one hasn't been read yet.
    const next =
      order.current.slice(place + 1).find(isThere) ??
      order.current.slice(0, place).findLast(isThere) ??
      null
    hasAdvanced.current = true
    onSelect(next)
  }
  return { places: { list, detail }, advance }
}
