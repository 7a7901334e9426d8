import * as z from 'zod'
import { ProductError } from '../errors/ProductError.ts'

const officeFormatSchema = z.enum(['word', 'spreadsheet', 'presentation', 'rich-text', 'email'])
export type OfficeFormat = z.infer<typeof officeFormatSchema>

/** All whose text takes more than decoding. */
export const documentFormatSchema = z.enum([...officeFormatSchema.options, 'pdf'])
export type DocumentFormat = z.infer<typeof documentFormatSchema>

const formats: Record<string, OfficeFormat> = {
  docx: 'word',
  xlsx: 'spreadsheet',
  pptx: 'presentation',
  rtf: 'rich-text',
  eml: 'email',
}

/** Nothing for a file that is no Office document, rich text or e-mail. */
export function officeFormatOf(path: string): OfficeFormat | undefined {
  const extension = /\.([a-z]+)$/i.exec(path)?.[1] ?? ''
  return Object.hasOwn(formats, extension.toLowerCase())
    ? formats[extension.toLowerCase()]
    : undefined
}

/** Reading takes many times the memory of the file. */
export function assertOfficeSize(name: string, size: number) {
  if (size <= 25_000_000) return
  const message = `${name} is larger than the 25 MB office-document limit.`
  throw new ProductError('validation-failed', message)
}
