import * as z from 'zod'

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
