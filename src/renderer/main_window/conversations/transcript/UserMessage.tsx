/*
 * Renders a message of the user with its time, its text unless blank, and the contexts shared with
 * it. A search match is marked by a data attribute, which gets `undefined` instead of `false`
 * because React would write `false` out as text.
 */
import { MessageSquare } from 'lucide-react'
import { useSharedNow } from '../../shell/helpers/useSharedNow.ts'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { ComposerContextThumbnail } from '../composer/ComposerContextThumbnail.tsx'
import type { EventOf } from './ConversationTurnView.ts'
import styles from './UserMessage.module.css'

interface Props {
  event: EventOf<'user'>
  /** A search found it. */
  isMatch: boolean
}

export function UserMessage({ event, isMatch }: Props) {
  const { text, contexts = [], occurredAt } = event
  const format = useTimeFormat()
  // Both days pass through the same formatter before they are compared, so they follow the same
  // settings. A message from today shows its time alone, an older one also its date; the title has
  // the exact moment.
  const today = format(new Date(useSharedNow()).toISOString(), 'isoDate')
  const isFromToday = format(occurredAt, 'isoDate') === today
  return (
    <article className={styles.message} data-conversation-search-match={isMatch || undefined}>
      <header>
        <MessageSquare size={14} strokeWidth={1.75} aria-hidden />
        <h2>You</h2>
        <time dateTime={occurredAt} title={format(occurredAt, 'exact')}>
          {format(occurredAt, isFromToday ? 'time' : 'dateTime')}
        </time>
      </header>
      {text.trim() && <p>{text}</p>}
      {contexts.length > 0 && (
        <ul aria-label="Shared information">
          {contexts.map((context) => (
            <li key={`${context.kind}:${context.id}`} title={context.detail}>
              <ComposerContextThumbnail context={context} />
              <span>{context.label}</span>
            </li>
          ))}
        </ul>
      )}
    </article>
  )
}
