import * as z from 'zod'
import { request } from '../contract/channel.ts'
import { contentLocatorSchema } from '../records/library.ts'
import { countSchema } from '../records/scalars.ts'
import { documentFormatSchema } from './officeFormats.ts'

const bytesSchema = z.custom<Uint8Array>((value) => value instanceof Uint8Array)

/** A stretch of a document's text that lies in one place. */
const documentPieceSchema = z.object({
  /** What separates it from the piece before: a heading, a line break. */
  lead: z.string(),
  text: z.string(),
  locator: contentLocatorSchema,
})
export type DocumentPiece = z.infer<typeof documentPieceSchema>

/** A workbook has one for each cell. */
export const maximumPieces = 100_000

/** What the main process asks of the one that reads documents. */
export const documentProtocol = {
  readText: request(
    z.object({ path: z.string(), format: documentFormatSchema, maximumCharacters: countSchema }),
    z.object({ pieces: z.array(documentPieceSchema).max(maximumPieces), truncated: z.boolean() }),
  ),
  /** A mail's HTML as plain text, and as Markdown to show it. */
  convertMail: request(z.string(), z.object({ text: z.string(), markdown: z.string() })),
  /**
   * Writes the pages of a PDF into the folder, some to a file. Writes none when they would be one file
   * and that may stay as it is.
   */
  splitPdf: request(
    z.object({
      path: z.string(),
      folder: z.string(),
      pagesPerChunk: z.int().min(1),
      keepWhole: z.boolean(),
    }),
    z.object({
      pageCount: countSchema,
      chunks: z.array(
        z.object({ path: z.string(), firstPage: z.int().min(1), pageCount: z.int().min(1) }),
      ),
    }),
  ),
  /** Answers each page as a PNG picture, null for one that is damaged. */
  renderPdf: request(
    z.object({
      pdf: bytesSchema,
      maximumPages: countSchema,
      maximumBytes: countSchema,
    }),
    z.array(bytesSchema.nullable()),
  ),
}
