import { cleanMailHtml } from './cleanMailHtml.ts'
import { plainText } from './mailHtmlText.ts'
import { mailMarkdown } from './mailMarkdown.ts'

export interface MailText {
  text: string
  /** Only of mails that came as HTML. */
  markdown?: string
}

const mostHtml = 500_000
/** No mail is kept with more. */
export const mostMailLetters = 60_000

/** A mail's HTML as plain text, and as Markdown to show it. */
export function convertMailHtml(html: string) {
  const clean = cleanMailHtml(html.slice(0, mostHtml), mostMailLetters)
  return {
    text: plainText(clean).slice(0, mostMailLetters),
    markdown: mailMarkdown(clean).slice(0, mostMailLetters),
  }
}
