import { randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import { sha256Hex } from '../../shared/node/sha256Hex.ts'
import {
  type FeedbackAttachment,
  FeedbackLimits,
  feedbackAttachmentSchema,
  type StoredFeedbackAttachment,
} from '../../shared/records/feedback.ts'

/** What may be attached, by the extension of its name. */
export const FeedbackMediaTypes: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  heic: 'image/heic',
  heif: 'image/heif',
  pdf: 'application/pdf',
  txt: 'text/plain',
  log: 'text/plain',
  md: 'text/markdown',
  json: 'application/json',
  csv: 'text/csv',
  doc: 'application/msword',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xls: 'application/vnd.ms-excel',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  ppt: 'application/vnd.ms-powerpoint',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
}

/** The media type that a name stands for; nothing when such a file cannot be attached. */
export function feedbackMediaType(name: string) {
  const extension = extname(name).slice(1).toLowerCase()
  return Object.hasOwn(FeedbackMediaTypes, extension) ? FeedbackMediaTypes[extension] : undefined
}

/** The attachment as it is kept. Its name decides the media type, whatever the sender claims. */
export function validateFeedbackAttachment(input: FeedbackAttachment): StoredFeedbackAttachment {
  const { name, base64 } = feedbackAttachmentSchema.parse(input)
  const mediaType = feedbackMediaType(name)
  if (!mediaType) throw new Error('Unsupported feedback attachment type.')
  const content = Buffer.from(base64, 'base64')
  const bytes = content.length
  // Decoding skips what is no Base64, so only an exact way back proves that nothing was lost.
  if (!bytes || bytes > FeedbackLimits.fileBytes || content.toString('base64') !== base64) {
    throw new Error('Invalid feedback attachment.')
  }
  return { name, mediaType, base64, id: randomUUID(), sha256: sha256Hex(content), bytes }
}
