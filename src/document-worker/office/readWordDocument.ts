/*
 * Makes pieces from the body, headers and footers of a Word archive; a part that is missing or has
 * no text gives none.
 */
import type { DocumentPiece } from '../../shared/documents/documentProtocol.ts'
import { cutText } from '../../shared/memory/cutText.ts'
import { readOfficeParts } from './readOfficeParts.ts'
import { readParagraphs } from './readParagraphs.ts'

const body = 'word/document.xml'

/** The text itself, then the headers and footers. */
export async function readWordDocument(file: Buffer): Promise<DocumentPiece[]> {
  const parts = await readOfficeParts(file, /^word\/(?:document|header\d+|footer\d+)\.xml$/)
  const others = [...parts.keys()].filter((name) => name !== body)
  // The others keep the natural order of their names: footers before headers, header2 before
  // header10.
  return [body, ...others].flatMap((name): DocumentPiece[] => {
    const text = readParagraphs(parts.get(name))
    if (text === '') return []
    if (name === body) return [{ lead: '', text, locator: { kind: 'whole-document' } }]
    // word/header1.xml becomes header1, in the heading as well as in the locator.
    const section = cutText(name.slice('word/'.length, -'.xml'.length), 500)
    return [{ lead: `\n\n## ${section}\n\n`, text, locator: { kind: 'section', section } }]
  })
}
