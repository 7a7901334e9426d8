import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { tooLargeForRequest } from '../../shared/documents/pdfBatches.ts'
import { openPdf } from './openPdf.ts'

interface Request {
  pdf: Uint8Array
  maximumPages: number
  maximumBytes: number
}

interface CanvasFactory {
  create(width: number, height: number): { canvas: Canvas }
}

type Canvas = HTMLCanvasElement & { encode(format: 'png'): Promise<Uint8Array> }

/** The longer side of a page's picture, in pixels, and how much a small page may grow. */
const longestSide = 1600
const largestScale = 2

/** Each page as a picture; null for one that is damaged. */
export async function renderPdf({ pdf, maximumPages, maximumBytes }: Request) {
  const document = await openPdf(pdf)
  try {
    if (document.numPages > maximumPages) {
      throw tooLargeForRequest('Import this PDF into the Library for analysis in')
    }
    const pages: (Uint8Array | null)[] = []
    let bytes = 0
    for (let number = 1; number <= document.numPages; number++) {
      const page = await renderPage(document, number).catch(() => null)
      pages.push(page)
      bytes += page?.length ?? 0
      if (bytes > maximumBytes) {
        const problem = 'The rendered PDF exceeds one AI request. Import it into the Library for'
        throw tooLargeForRequest(problem)
      }
    }
    return pages
  } finally {
    await document.loadingTask.destroy()
  }
}

async function renderPage(document: PDFDocumentProxy, number: number): Promise<Uint8Array> {
  const page = await document.getPage(number)
  const { width, height } = page.getViewport({ scale: 1 })
  const scale = Math.min(largestScale, longestSide / Math.max(width, height))
  const viewport = page.getViewport({ scale })
  // The package's own: pictures of another canvas can't be drawn on it.
  const canvases = document.canvasFactory as CanvasFactory
  const { canvas } = canvases.create(Math.ceil(viewport.width), Math.ceil(viewport.height))
  await page.render({ canvas, viewport }).promise
  const picture = await canvas.encode('png')
  page.cleanup()
  return picture
}
