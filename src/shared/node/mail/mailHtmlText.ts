import { convert } from 'html-to-text'
import { cleanMailHtml } from './cleanMailHtml.ts'

/** The words of a mail that came as HTML; on request with the addresses of its links. */
export function mailHtmlText(html: string, { linkAddresses = false } = {}) {
  return plainText(cleanMailHtml(html), { linkAddresses })
}

export function plainText(cleanHtml: string, { linkAddresses = false } = {}) {
  const headings = [1, 2, 3, 4, 5, 6].map((level) => ({
    selector: `h${level}`,
    options: { uppercase: false },
  }))
  const text = convert(cleanHtml, {
    wordwrap: false,
    selectors: [
      ...headings,
      {
        selector: 'a',
        options: { ignoreHref: !linkAddresses, hideLinkHrefIfSameAsText: true },
      },
      {
        selector: 'tr',
        format: 'block',
        options: { leadingLineBreaks: 1, trailingLineBreaks: 1 },
      },
    ],
  })
  return text.replace(/\n(?:[ \t]*\n){2,}/g, '\n\n').trim()
}
