/*
 * Checks the size labels, the limits for attachments and the Base64 encoding, mostly at their
 * edges.
 */
import { expect, test } from 'vitest'
import { bytesToBase64, fitsFeedback, formatFileSize } from './feedbackFiles.ts'

const mebibyte = 1_048_576

// Kilobytes round up: 1536 bytes are 1.5 KB and show as 2 KB.
test.each([
  [1023, '1023 B'],
  [1024, '1 KB'],
  [1536, '2 KB'],
  [mebibyte, '1.0 MB'],
  [5 * mebibyte, '5.0 MB'],
])('%i bytes are shown as %s', (bytes, text) => {
  expect(formatFileSize(bytes)).toBe(text)
})

/**
 * Only the number of entries and their bytes matter here.
 */
const attached = (count: number, bytes: number) =>
  Array.from({ length: count }, () => ({ id: '', name: '', mediaType: '', bytes }))

// In the last row the file alone would fit, but 9.5 MB of logs and 1 MB make 10.5 MB, which is
// over the total.
test.each([
  { name: 'a file of the largest size', files: [5 * mebibyte], fits: true },
  { name: 'a file one byte too large', files: [5 * mebibyte + 1], fits: false },
  { name: 'an empty file', files: [0], fits: false },
  { name: 'a sixth file', files: [1], attachments: attached(5, 1), fits: false },
  {
    name: 'more than the logs leave room for',
    files: [mebibyte],
    logs: 9.5 * mebibyte,
    fits: false,
  },
])('pasting $name', ({ files, attachments = [], logs = 0, fits }) => {
  const sized = files.map((size) => ({ size }))
  expect(fitsFeedback(sized, { attachments, diagnosticBytes: logs })).toBe(fits)
})

test('a file of several chunks becomes one Base64 text', () => {
  // Three full chunks of 32,768 bytes and a rest of 1,697.
  const bytes = Uint8Array.from({ length: 100_001 }, (_, index) => index % 251)
  expect(bytesToBase64(bytes)).toBe(Buffer.from(bytes).toString('base64'))
})
