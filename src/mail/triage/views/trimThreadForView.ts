import type { MailMessage, MailThread } from '../../../shared/records/emailTriage.ts'

const longestText = 2000

/** The thread with the beginnings of its texts. */
export function trimThreadForView(thread: MailThread): MailThread {
  const isCut = ({ text, markdown = '' }: MailMessage) =>
    text.length > longestText || markdown.length > longestText
  return {
    ...thread,
    complete: thread.complete && !thread.messages.some(isCut),
    messages: thread.messages.map(({ markdown, ...message }) => {
      const shown = markdown && trimMarkdown(markdown)
      return {
        ...message,
        text: message.text.slice(0, longestText),
        ...(shown && { markdown: shown }),
      }
    }),
  }
}

/** Whole paragraphs only: half a link or table would read as something else. */
function trimMarkdown(markdown: string) {
  if (markdown.length <= longestText) return markdown
  return markdown
    .slice(0, longestText)
    .split(/\n\s*\n/)
    .slice(0, -1)
    .join('\n\n')
}
