/*
 * Turns a mail into a single piece: the chosen headers that it has, a blank line, then the body.
 */
import PostalMime, { decodeWords } from 'postal-mime'
import type { DocumentPiece } from '../../shared/documents/documentProtocol.ts'
import { mailHtmlText } from '../../shared/node/mail/mailHtmlText.ts'

const shownHeaders = ['From', 'To', 'Cc', 'Date', 'Subject']

export async function readEmail(file: Buffer): Promise<DocumentPiece[]> {
  const { headers, text, html } = await PostalMime.parse(file)
  const lines = shownHeaders.flatMap((name) => {
    // Of a header that is repeated, the last one counts.
    const header = headers.findLast(({ key }) => key === name.toLowerCase())
    return header ? `${name}: ${decodeWords(header.value)}` : []
  })
  // A text body that is missing or blank gives way to the text of the HTML.
  const body = text?.trim() || mailHtmlText(html ?? '', { linkAddresses: true })
  const locator = { kind: 'whole-document' } as const
  return [{ lead: '', text: `${lines.join('\n')}\n\n${body}`.trim(), locator }]
}
