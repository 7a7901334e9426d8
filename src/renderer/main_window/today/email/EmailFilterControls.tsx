/*
 * The account and sort controls report each choice to the parent, which owns both values; only
 * whether they are unfolded is kept here. The fields stay rendered when folded and are merely
 * marked with data-open for the style sheet, so folding loses no choice.
 */
import { ChevronDown, ListFilter } from 'lucide-react'
import { type KeyboardEvent, useRef, useState } from 'react'
import type { TriageOrder } from '../../../../shared/mail/sortEmailTriageItems.ts'
import type { MailAccount } from '../../../../shared/records/emailTriage.ts'
import { Button } from '../../shell/elements/Button.tsx'
import { Picker } from '../../shell/elements/Picker.tsx'
import styles from './EmailReviewSheet.module.css'
import { EmailSortControl } from './EmailSortControl.tsx'

interface Props {
  accounts: readonly MailAccount[]
  /** The account whose mail is listed; empty for all. */
  accountId: string
  onAccount: (accountId: string) => void
  order: TriageOrder
  onOrder: (order: TriageOrder) => void
}

/** Which mails are listed, and in which order; a narrow list folds this away. */
export function EmailFilterControls({ accounts, accountId, onAccount, order, onOrder }: Props) {
  const [isOpen, setOpen] = useState(false)
  const toggle = useRef<HTMLButtonElement>(null)
  // Escape pressed in any control within bubbles up to here.
  const fold = (event: KeyboardEvent) => {
    // A control within that has used Escape itself marks the event as handled, and the fold then
    // stays open.
    if (event.key !== 'Escape' || event.defaultPrevented) return
    // Where the toggle isn't visible there is nothing to fold, so Escape is left to whatever lies
    // outside.
    if (!isOpen || !toggle.current!.checkVisibility()) return
    // Tells handlers further out that check for it that this Escape is used up.
    event.preventDefault()
    setOpen(false)
    // The focus may be in a field that is about to be folded away, so it goes back to the toggle.
    toggle.current!.focus()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape is pressed in the controls within.
    <div className={styles.filter} onKeyDown={fold}>
      <Button
        ref={toggle}
        kind="quiet"
        small
        className={styles.toggle}
        icon={<ListFilter size={15} aria-hidden />}
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        Filter &amp; sort
        <ChevronDown size={15} aria-hidden />
      </Button>
      <div className={styles.fields} data-open={isOpen || undefined}>
        <Picker
          label="Email account"
          hiddenLabel
          options={[
            { value: '', label: 'All accounts' },
            ...accounts.map(({ accountId, address }) => ({ value: accountId, label: address })),
          ]}
          value={accountId}
          onChange={onAccount}
        />
        <span>Sort:</span>
        <EmailSortControl order={order} onChange={onOrder} />
      </div>
    </div>
  )
}
