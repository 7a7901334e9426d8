/*
 * Formats file sizes, checks files against the limits of a report and encodes them as Base64 for
 * the bridge.
 */
import {
  type FeedbackAttachment,
  FeedbackLimits,
  type FeedbackState,
} from '../../../../../shared/records/feedback.ts'

const kibibyte = 1024
const mebibyte = kibibyte * kibibyte

export function formatFileSize(bytes: number) {
  if (bytes < kibibyte) return `${bytes} B`
  // Rounded up, so 1025 bytes show as 2 KB.
  if (bytes < mebibyte) return `${Math.ceil(bytes / kibibyte)} KB`
  return `${(bytes / mebibyte).toFixed(1)} MB`
}

/** Whether these files may join what is already attached. */
export function fitsFeedback(
  files: readonly Pick<File, 'size'>[],
  { attachments, diagnosticBytes }: Pick<FeedbackState, 'attachments' | 'diagnosticBytes'>,
) {
  // Starts from the size of the logs, which share the total with the files.
  const attachedBytes = attachments.reduce((total, { bytes }) => total + bytes, diagnosticBytes)
  const totalBytes = files.reduce((total, { size }) => total + size, attachedBytes)
  // Judges the files as one batch: a single empty or oversized file refuses them all.
  return (
    attachments.length + files.length <= FeedbackLimits.count &&
    files.every(({ size }) => size > 0 && size <= FeedbackLimits.fileBytes) &&
    totalBytes <= FeedbackLimits.totalBytes
  )
}

export async function readAttachment(file: File): Promise<FeedbackAttachment> {
  return {
    name: file.name,
    mediaType: file.type || 'application/octet-stream',
    base64: bytesToBase64(new Uint8Array(await file.arrayBuffer())),
  }
}

export function bytesToBase64(bytes: Uint8Array) {
  // One call takes only so many arguments.
  const chunkLength = 32_768
  let text = ''
  for (let start = 0; start < bytes.length; start += chunkLength) {
    text += String.fromCharCode(...bytes.subarray(start, start + chunkLength))
  }
  // Encoded in one go: 32,768 is not a multiple of three, so chunks encoded singly would leave
  // padding in the middle.
  return btoa(text)
}
