/*
 * Each message of a thread becomes a disclosure with its sender and time, and its body is handed
 * over as a function rather than as finished elements. The memo compares the messages array by
 * identity, so a parent must pass the same array to spare the redrawing.
 */
import { memo } from 'react'
import type { MailMessage, MailThread } from '../../../../shared/records/emailTriage.ts'
import { Disclosure } from '../../shell/elements/Disclosure.tsx'
import { MarkdownView } from '../../shell/reader/MarkdownView.tsx'
import { useTimeFormat } from '../../shell/state/useTimeFormat.ts'
import { dropEmptyParagraphs } from './dropEmptyParagraphs.ts'
import styles from './EmailThreadView.module.css'
import { personName } from './emailTexts.ts'
import { normalizeMailPlainText } from './normalizeMailPlainText.ts'

/** A thread's messages, of which the last is open. They aren't drawn again while the user types. */
export const EmailMessages = memo(function EmailMessages({
  messages,
}: Pick<MailThread, 'messages'>) {
  const format = useTimeFormat()
  return messages.map((message) => (
    <Disclosure
      key={message.messageId}
      className={styles.message}
      title={<span dir="auto">{personName(message.from)}</span>}
      note={format(message.sentAt, 'dayTime')}
      open={message === messages.at(-1)}
    >
      {() => <EmailMessageBody {...message} />}
    </Disclosure>
  ))
})

/**
 * Markdown is preferred, then the plain text.
 */
function EmailMessageBody({ text, markdown, bodyStatus }: MailMessage) {
  // Text that did arrive is shown even when the status says the body is unavailable.
  if (bodyStatus === 'unavailable' && !text) {
    return (
      <p className={styles.note}>
        The provider returned this message without readable body content.
      </p>
    )
  }
  // Empty markdown counts as none and falls through to the plain text.
  if (markdown) return <MarkdownView markdown={markdown} transform={dropEmptyParagraphs} />
  return (
    <p className={styles.plain} dir="auto">
      {normalizeMailPlainText(text) || 'No text available.'}
    </p>
  )
}
