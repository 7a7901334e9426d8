/*
 * Feeds the error readers with failures of many shapes and checks the code and the sentence they
 * find. The table holds cases on which `decodeBridgeError` and `describeBridgeError` agree; the
 * last test holds those where the readers part.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { alreadyRecovered } from '../../../../shared/routines/alreadyRecovered.ts'
import {
  decodeBridgeError,
  describeBridgeError,
  isAlreadyRecoveredConflict,
  stepErrorMessage,
} from './bridgeErrors.ts'

/**
 * The code comes first because `describeBridgeError` looks for text that begins with `{"code"`.
 */
const conflict = '{"code":"conflict","message":"It has changed."}'

// Parsing starts at the first brace, which skips a prefix. A failure without a text message is
// passed over and the whole message is shown. Zod's message is a list in brackets: cut at its
// first brace it no longer parses, so the first issue is read from the full text instead. "Ada"
// has 3 characters where 2 are allowed.
test.each([
  {
    name: 'a failure of the application',
    error: new Error(conflict),
    decoded: { code: 'conflict', message: 'It has changed.' },
  },
  {
    name: 'one behind a prefix',
    error: new Error(`Request failed: ${conflict}`),
    decoded: { code: 'conflict', message: 'It has changed.' },
  },
  {
    name: 'a code that is no text',
    error: new Error('{"code":5,"message":"It has changed."}'),
    decoded: { code: null, message: 'It has changed.' },
  },
  {
    name: 'a failure of the disk, which has no code of its own',
    error: new Error('{"message":"The disk is full."}'),
    decoded: { code: null, message: 'The disk is full.' },
  },
  {
    name: 'a failure without words',
    error: new Error('{"code":"timeout","retryAfter":5}'),
    decoded: { code: null, message: '{"code":"timeout","retryAfter":5}' },
  },
  {
    name: 'a request that breaks its record',
    error: z.string().max(2, 'Too long a name').safeParse('Ada').error,
    decoded: { code: null, message: 'Too long a name' },
  },
  {
    name: 'a brace that begins nothing',
    error: new Error('Unexpected {'),
    decoded: { code: null, message: 'Unexpected {' },
  },
  {
    name: 'a thrown text',
    error: 'secret',
    decoded: { code: null, message: 'Something went wrong.' },
  },
])('reads $name', ({ error, decoded }) => {
  expect(decodeBridgeError(error)).toEqual(decoded)
  // Without a last resort of its own, `describeBridgeError` ends in the same general sentence for
  // a thrown text.
  expect(describeBridgeError(error)).toBe(decoded.message)
})

test('the other readers differ in what they forgive', () => {
  // The words after the closing brace break the parse in `decodeBridgeError`, which then returns
  // the message whole. The pattern in `describeBridgeError` stops at the last brace and still
  // finds the sentence.
  const followed = new Error(`${conflict} (while saving)`)
  expect(describeBridgeError(followed)).toBe('It has changed.')
  expect(decodeBridgeError(followed).message).toBe(followed.message)
  expect(stepErrorMessage('secret')).toBe('This step could not finish. Try again.')

  // The message is the same in both checks, so only the code decides. An equal message with
  // another code is no such conflict.
  const failure = (code: string) => new Error(JSON.stringify({ code, message: alreadyRecovered }))
  expect(isAlreadyRecoveredConflict(failure('conflict'))).toBe(true)
  expect(isAlreadyRecoveredConflict(failure('internal'))).toBe(false)
})
