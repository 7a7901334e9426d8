/*
 * Draws one event as a button that hands the whole event back when clicked. The form changes what
 * is visible, but the accessible name holds title, time and account in each form. The colour class
 * follows from the connector of the account.
 */
import { Repeat } from 'lucide-react'
import type { CSSProperties } from 'react'
import type { CalendarEvent } from '../../../../shared/records/calendar.ts'
import { joinClasses } from '../../shell/elements/joinClasses.ts'
import styles from './CalendarEventButton.module.css'
import {
  accountProviderColor,
  type CalendarViewAccount,
  calendarAccountLabel,
  calendarEventTimeText,
} from './calendarTexts.ts'
import colors from './eventColors.module.css'

interface Props {
  event: CalendarEvent
  /**
   * Undefined when no account of the snapshot has the event's account id. The label and colour
   * helpers are then called with undefined.
   */
  account: CalendarViewAccount | undefined
  timezone: string
  /** Compact ones show no time, short ones have a single line. */
  form?: 'compact' | 'short' | 'full'
  className?: string
  /**
   * TypeScript's CSSProperties has no custom properties, so numeric ones such as "--name" are
   * admitted here, for a parent that places the button by them.
   */
  style?: CSSProperties & Record<`--${string}`, number>
  onSelect: (event: CalendarEvent) => void
}

/**
 * An empty title gets the replacement as well, which ?? would let through. The dialog uses this
 * function, too, so both name an event alike.
 */
export const eventTitle = ({ title }: CalendarEvent) => title || 'Untitled meeting'

/** An event, in the colour of its account. */
export function CalendarEventButton(props: Props) {
  const { event, account, timezone, form = 'full', className, style, onSelect } = props
  const title = eventTitle(event)
  const time = calendarEventTimeText(event, timezone)
  // For a single event this is false, which React draws as nothing, so both places below can
  // insert it without a check.
  const recurring = event.recurring && (
    <Repeat size={11} className={styles.recurring} aria-hidden>
      <title>Recurring</title>
    </Repeat>
  )
  return (
    <button
      type="button"
      aria-label={`${title}, ${time}, ${calendarAccountLabel(account)}`}
      title={`${title}\n${time}`}
      className={joinClasses(
        styles.event,
        styles[form],
        colors[accountProviderColor(account?.connectorId)],
        className,
      )}
      style={style}
      onClick={() => onSelect(event)}
    >
      <span className={styles.title} dir="auto">
        {`${title} `}
      </span>
      {form === 'compact' ? (
        recurring
      ) : (
        <span className={styles.time}>
          {time} {recurring}
        </span>
      )}
    </button>
  )
}
