import { cleanMailHtml } from './cleanMailHtml.ts'
import { mostMailLetters } from './MailText.ts'
import { plainText } from './mailHtmlText.ts'
import { mailMarkdown } from './mailMarkdown.ts'

const mostHtml = 500_000

/** A mail's HTML as plain text, and as Markdown to show it. */
export function convertMailHtml(html: string) {
  const clean = cleanMailHtml(html.slice(0, mostHtml), mostMailLetters)
  return {
    text: plainText(clean).slice(0, mostMailLetters),
    markdown: mailMarkdown(clean).slice(0, mostMailLetters),
  }
}
