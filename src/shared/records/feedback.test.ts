/*
 * Checks which names and media types the feedback attachment schema accepts, each case changing
 * one field of an otherwise valid attachment.
 */
import { expect, test } from 'vitest'
import { feedbackAttachmentSchema } from './feedback.ts'

const makeAttachment = (fields: object) => ({
  name: 'picture.png',
  mediaType: 'image/png',
  base64: '',
  ...fields,
})

// The first name has 162 characters but passes, as the outer spaces do not count towards the limit
// of 160.
test.each([
  { name: ` ${'a'.repeat(160)} ` },
  { name: 'Bildschirmfoto – Übersicht.png' },
  { mediaType: 'IMAGE/SVG+XML' },
])('takes the attachment %o', (fields) => {
  expect(feedbackAttachmentSchema.safeParse(makeAttachment(fields)).success).toBe(true)
})

// Path separators and control characters are refused within a name, and a media type may carry no
// parameters.
test.each([
  { name: 'a'.repeat(161) },
  { name: ' ' },
  { name: '../picture.png' },
  { name: '..\\picture.png' },
  { name: 'pic\tture.png' },
  { name: 'picture\u007f.png' },
  { mediaType: 'image' },
  { mediaType: 'image/png; charset=utf-8' },
])('refuses the attachment %o', (fields) => {
  expect(feedbackAttachmentSchema.safeParse(makeAttachment(fields)).success).toBe(false)
})
