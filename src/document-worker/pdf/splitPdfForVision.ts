/*
 * Cuts a PDF into smaller PDFs on disk, each at most 28 MiB, and tells which pages each one holds.
 * The source is loaded once, then runs of pagesPerChunk pages are copied out one after another,
 * and a run whose file comes out too big is halved until it fits. Failures of the PDF library
 * become validation errors, while those of reading or writing files pass through as they are.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PDFDocument } from '@cantoo/pdf-lib'
import { ProductError } from '../../shared/errors/ProductError.ts'

interface Request {
  path: string
  folder: string
  pagesPerChunk: number
  keepWhole: boolean
}

interface PdfChunk {
  path: string
  firstPage: number
  pageCount: number
}

const maximumBytes = 28 * 1024 ** 2

/** Writes the pages into files that one AI request can take, in their order. */
export async function splitPdfForVision({ path, folder, pagesPerChunk, keepWhole }: Request) {
  const bytes = await readFile(path)
  const { source, pageCount } = await unlessDamaged(async () => {
    // Many a document only forbids to print it, and opens without a password.
    const source = await PDFDocument.load(bytes, { password: '', updateMetadata: false })
    return { source, pageCount: source.getPageCount() }
  })
  const chunks: PdfChunk[] = []

  // Counts pages from zero and leaves out the one at end.
  const write = async (start: number, end: number): Promise<void> => {
    const pages = Array.from({ length: end - start }, (_, index) => start + index)
    const bytes = await unlessDamaged(async () => {
      const chunk = await PDFDocument.create()
      for (const page of await chunk.copyPages(source, pages)) chunk.addPage(page)
      return chunk.save({ useObjectStreams: true })
    })
    if (bytes.length > maximumBytes) {
      if (end - start === 1) {
        const message =
          "A single visual PDF page exceeds the connected provider's safe request limit."
        throw new ProductError('validation-failed', message)
      }
      // Pages 0 to 5 become 0 to 2 and 2 to 5. Neither half is empty, so the halving ends, and
      // awaiting the first half before the second keeps the chunks in page order.
      const middle = start + Math.floor((end - start) / 2)
      await write(start, middle)
      await write(middle, end)
      return
    }
    const file = join(folder, `pages-${start + 1}-${end}.pdf`)
    await writeFile(file, bytes, { mode: 0o600 })
    chunks.push({ path: file, firstPage: start + 1, pageCount: end - start })
  }

  // Otherwise no file is written, and the caller gets the page count with an empty list.
  if (!keepWhole || pageCount > pagesPerChunk)
    for (let start = 0; start < pageCount; start += pagesPerChunk)
      await write(start, Math.min(start + pagesPerChunk, pageCount))
  return { pageCount, chunks }
}

/** Else the AI, which nobody has asked yet, would pass for the one that fails. */
async function unlessDamaged<T>(work: () => Promise<T>) {
  try {
    // Without await, a rejection would slip past the catch.
    return await work()
  } catch (cause) {
    const message = 'This PDF is encrypted or cannot be safely split for visual analysis.'
    throw new ProductError('validation-failed', message, {}, { cause })
  }
}
