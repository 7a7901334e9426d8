import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import type { DocumentPiece } from '../../shared/documents/documentProtocol.ts'
import { openPdf } from './openPdf.ts'

/** The text that lies behind the pages; a scan has none. */
export async function readPdfText(file: Buffer, maximumCharacters: number) {
  const document = await openPdf(file)
  try {
    const pieces: DocumentPiece[] = []
    let length = 0
    for (let page = 1; page <= document.numPages && length <= maximumCharacters; page++) {
      // One damaged page must not take the others with it.
      const text = await readPage(document, page).catch(() => '')
      if (text !== '') pieces.push({ lead: '\n\n', text, locator: { kind: 'page', page } })
      length += text.length
    }
    return pieces
  } finally {
    await document.loadingTask.destroy()
  }
}

async function readPage(document: PDFDocumentProxy, number: number) {
  const page = await document.getPage(number)
  const { items } = await page.getTextContent()
  page.cleanup()
  const texts = items.map((item) => ('str' in item ? item.str : ''))
  return texts.join(' ').replace(/\s+/g, ' ').trim()
}
