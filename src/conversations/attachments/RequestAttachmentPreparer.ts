/*
 * Rewrites resolved attachments so that just text and base64 pictures remain: text passes through,
 * a PDF becomes one picture per page, and images given by path are read in. The order is kept,
 * with the pages in the place of their PDF. One budget for image bytes runs through the whole
 * list, so what comes earlier leaves less room for what follows. Audio, video and anything else
 * ends the whole preparation with an error.
 */
import { readFile, stat } from 'node:fs/promises'
import type { DocumentReader } from '../../library/extraction/DocumentReader.ts'
import { ProductError } from '../../shared/errors/ProductError.ts'
import type { RunAttachment } from '../../shared/records/runRequests.ts'
import { plainText } from './fileAttachments.ts'

const longestAttachment = 64 * 1024 ** 2
const mostPages = 20
/**
 * Counted in decoded bytes, not in base64 characters: 29,360,128 for the whole request.
 */
const imageBudget = 28 * 1024 ** 2

/** Turns attachments into the texts and pictures that are all that some providers take. */
export class RequestAttachmentPreparer {
  #documents: Pick<DocumentReader, 'renderPdf'>

  constructor(documents: Pick<DocumentReader, 'renderPdf'>) {
    this.#documents = documents
  }

  async prepare(attachments: readonly RunAttachment[]) {
    const prepared: RunAttachment[] = []
    let room = imageBudget
    for (const attachment of attachments) {
      const { encoding, mediaType } = attachment
      if (encoding === 'utf8') {
        prepared.push(attachment)
      } else if (mediaType === 'application/pdf') {
        // The renderer is given what is left of the budget, not the full amount, so two PDFs share
        // it.
        const pages = await this.#renderPages(attachment, room)
        prepared.push(...pages)
        room -= pages.reduce((sum, page) => sum + imageBytes(page), 0)
      } else if (mediaType.startsWith('image/')) {
        const image = await inline(attachment)
        prepared.push(image)
        room -= imageBytes(image)
        // Checked after subtracting, so images that fill the budget exactly still pass.
        if (room < 0) {
          const message = 'These images exceed one AI request. Attach fewer images.'
          throw new ProductError('validation-failed', message)
        }
      } else {
        const message =
          'Import this attachment into the Library to extract its content before analysis.'
        throw new ProductError('unsupported', message)
      }
    }
    return prepared
  }

  async #renderPages(pdf: RunAttachment, maximumBytes: number): Promise<RunAttachment[]> {
    const limits = { maximumPages: mostPages, maximumBytes }
    // The PDF may come as base64 or as a path; inline brings both to base64, which is decoded once
    // here.
    const bytes = Buffer.from((await inline(pdf)).content, 'base64')
    const pages = await this.#documents.renderPdf(pdf.label, bytes, limits)
    return pages.map((picture, index): RunAttachment => {
      const page = {
        ...pdf,
        id: `${pdf.id}-page-${index + 1}`,
        label: `${pdf.label} · page ${index + 1}`,
        visibility: 'internal' as const,
      }
      // A page without a picture stays in the list as a short text, so the model learns of the gap
      // and the page numbers still match. Such a page costs nothing of the image budget.
      if (!picture) return { ...page, content: 'This page could not be read.', ...plainText }
      const content = Buffer.from(picture).toString('base64')
      return { ...page, content, presentation: 'image', mediaType: 'image/png', encoding: 'base64' }
    })
  }
}

async function inline(attachment: RunAttachment): Promise<RunAttachment> {
  if (attachment.encoding === 'base64') return attachment
  // Here the content is a path. The size is asked first, so that a file over 64 MiB is not loaded
  // into memory.
  if ((await stat(attachment.content)).size > longestAttachment) {
    const message = 'Import this attachment into the Library before analysis.'
    throw new ProductError('validation-failed', message)
  }
  const content = await readFile(attachment.content, 'base64')
  return { ...attachment, content, encoding: 'base64' }
}

function imageBytes({ content, encoding }: RunAttachment) {
  // Gives the decoded size: 4 base64 characters stand for 3 bytes.
  return encoding === 'base64' ? Buffer.byteLength(content, 'base64') : 0
}
