import { convert } from 'html-to-text'
import PostalMime, { decodeWords } from 'postal-mime'
import type { DocumentPiece } from '../../shared/documents/documentProtocol.ts'

const shownHeaders = ['From', 'To', 'Cc', 'Date', 'Subject']

export async function readEmail(file: Buffer): Promise<DocumentPiece[]> {
  const { headers, text, html } = await PostalMime.parse(file)
  const lines = shownHeaders.flatMap((name) => {
    const header = headers.findLast(({ key }) => key === name.toLowerCase())
    return header ? `${name}: ${decodeWords(header.value)}` : []
  })
  const body = text?.trim() || htmlText(html ?? '')
  const locator = { kind: 'whole-document' } as const
  return [{ lead: '', text: `${lines.join('\n')}\n\n${body}`.trim(), locator }]
}

function htmlText(html: string) {
  return convert(html, {
    wordwrap: false,
    selectors: [
      { selector: 'img', format: 'skip' },
      { selector: 'a', options: { hideLinkHrefIfSameAsText: true } },
    ],
  })
}
