/*
 * Sorts mail records into three groups by their disposition and draws a row for each, with sender,
 * subject, time, reason, account and tasks. The groups pass through useSteadyRows, together with
 * the hold state from useListHold, before they are drawn. Props that concern single rows go
 * straight through to them. The triage panel passes a dismissal and so gets a dismiss button on
 * its rows; the review sheet passes none.
 */
import { X } from 'lucide-react'
import type {
  EmailTriageRecord,
  EmailTriageView,
  TriageDisposition,
} from '../../../../shared/records/emailTriage.ts'
import { ActionRow } from '../../shell/elements/ActionRow.tsx'
import { IconButton } from '../../shell/elements/IconButton.tsx'
import { useListHold } from '../../shell/elements/useListHold.ts'
import { useSteadyRows } from '../../shell/elements/useSteadyRows.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { accountProviderColor } from '../calendar/calendarTexts.ts'
import colors from '../calendar/eventColors.module.css'
import { EmailTaskLinks } from './EmailTaskLinks.tsx'
import styles from './EmailThreadGroups.module.css'
import { senderName, subjectText } from './emailTexts.ts'

interface Props {
  view: EmailTriageView
  /** Those of the view to list, in their order. */
  records: readonly EmailTriageRecord[]
  /** What the list shows, such as a tab; another one begins anew. */
  subject?: string
  selectedId: string | null
  onOpen: (threadId: string) => void
  /** Those that are being dismissed, and how to dismiss one. */
  dismissal?: { threadIds: ReadonlySet<string>; dismiss: (threadId: string) => void }
}

/**
 * The order here is the order on the page. The first entry is special: its name is what marks a
 * section as urgent and adds the count to the heading, as in "Needs attention · 3".
 */
const groupNames: [TriageDisposition, string][] = [
  ['needs-attention', 'Needs attention'],
  ['worth-knowing', 'Worth knowing'],
  ['not-surfaced', 'Other threads'],
]
const threadId = ({ thread }: EmailTriageRecord) => thread.threadId

/** Mails under what they mean to the user. */
export function EmailThreadGroups({ view, records, subject, ...rowProps }: Props) {
  const { isHeld, area } = useListHold(subject)
  // A record without a classification counts as not surfaced, so it is listed under "Other
  // threads" instead of vanishing. Filtering keeps the given order within each group.
  const present = groupNames.map(([disposition, name]) => ({
    name,
    items: records.filter(
      ({ classification }) => (classification?.disposition ?? 'not-surfaced') === disposition,
    ),
  }))
  // Gets all three groups, since empty ones are dropped only afterwards. The last argument comes
  // from the whole view, so it also has records that the list itself leaves out, such as dismissed
  // ones.
  const groups = useSteadyRows(present, threadId, isHeld, [...view.dismissed, ...view.items])
  return (
    <div className={styles.groups} {...area}>
      {groups
        .filter(({ items }) => items.length > 0)
        .map(({ name, items }) => (
          <section
            key={name}
            aria-label={name}
            data-urgent={name === groupNames[0]![1] || undefined}
          >
            <h3>
              {name}
              {name === groupNames[0]![1] && ` · ${items.length}`}
            </h3>
            <ul>
              {items.map((record) => (
                <EmailRow key={threadId(record)} view={view} record={record} {...rowProps} />
              ))}
            </ul>
          </section>
        ))}
    </div>
  )
}

interface RowProps extends Pick<Props, 'view' | 'selectedId' | 'onOpen' | 'dismissal'> {
  record: EmailTriageRecord
}

function EmailRow({ view, record, selectedId, onOpen, dismissal }: RowProps) {
  const format = useTimeFormat()
  const { thread, classification } = record
  // Undefined when the view has no such account; the row then shows no address. It shows none
  // either when the view has just one account.
  const account = view.accounts.find(({ accountId }) => accountId === thread.accountId)
  const links = view.taskLinks?.[thread.threadId] ?? []
  // Without a dismissal no row counts as dismissed, even if its record is, so in the sheet's
  // dismissed tab the rows keep their time. With one, either the mark in the record or an id in
  // the pending set is enough, so a row can change before the view has been read again.
  const isDismissed =
    dismissal !== undefined &&
    (record.dismissedThrough !== null || dismissal.threadIds.has(thread.threadId))
  return (
    <ActionRow
      className={styles.row}
      isSettled={isDismissed}
      isChosen={thread.threadId === selectedId}
      onOpen={() => onOpen(thread.threadId)}
      title={
        <>
          <strong dir="auto">{senderName(record)}</strong>
          <span dir="auto">{subjectText(thread)}</span>
        </>
      }
      // In the place of the time, where it moves no row.
      facts={
        isDismissed ? <span role="status">Dismissed</span> : format(thread.latestAt, 'dayTime')
      }
      details={
        <>
          {classification && <p dir="auto">{classification.reason}</p>}
          {view.accounts.length > 1 && account && (
            <span className={colors[accountProviderColor(account.provider)]}>
              {account.address}
            </span>
          )}
          {links.length > 0 && <EmailTaskLinks links={links} />}
        </>
      }
      actions={
        dismissal && (
          <IconButton
            label="Dismiss"
            aria-label={`Dismiss ${subjectText(thread)}`}
            icon={<X size={16} />}
            small
            // It stays, for the second press of a double click would open the mail.
            disabled={isDismissed}
            onClick={() => dismissal.dismiss(thread.threadId)}
          />
        )
      }
    />
  )
}
