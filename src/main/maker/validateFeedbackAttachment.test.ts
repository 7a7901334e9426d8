/*
 * Calls validateFeedbackAttachment with a name and base64 content, and checks the record it
 * returns or the message it throws.
 */
import { expect, test } from 'vitest'
import { validateFeedbackAttachment } from './validateFeedbackAttachment.ts'

/**
 * The media type is the same wrong one throughout, so a correct type in the result can only come
 * from the name.
 */
const validate = (name: string, base64: string) =>
  validateFeedbackAttachment({ name, mediaType: 'image/png', base64 })

test('the name decides what an attachment is', () => {
  expect(validate('NOTES.TXT', 'QQ==')).toEqual({
    id: expect.any(String),
    name: 'NOTES.TXT',
    mediaType: 'text/plain',
    base64: 'QQ==',
    sha256: '559aead08264d5795d3909718cdd05abd49572e84fe55590eef31a88a08fdffd',
    bytes: 1,
  })
})

// 'constructor' is a property that plain objects inherit, so it must not pass for a known
// extension. The large file has one byte more than 5 × 1,048,576.
test.each([
  { name: 'archive.zip', base64: 'QQ==', message: 'Unsupported feedback attachment type.' },
  { name: 'notes.constructor', base64: 'QQ==', message: 'Unsupported feedback attachment type.' },
  { name: 'empty.txt', base64: '', message: 'Invalid feedback attachment.' },
  { name: 'unfinished.txt', base64: 'QQ=', message: 'Invalid feedback attachment.' },
  {
    name: 'large.txt',
    base64: Buffer.alloc(5_242_881).toString('base64'),
    message: 'Invalid feedback attachment.',
  },
])('refuses $name', ({ name, base64, message }) => {
  expect(() => validate(name, base64)).toThrow(message)
})
