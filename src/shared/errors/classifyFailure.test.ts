/*
 * Pins how thrown values are reduced to failure codes, from error classes through loose objects
 * and strings to a value that throws when read. Table rows state only what differs from a default
 * result, and the comparison covers the whole result, so an unexpected status, retry time or
 * fingerprint fails the row. Further tests cover the fingerprint, the codes with which AI runs
 * end, and the words shown for storage failures.
 */
import { expect, test } from 'vitest'
import * as z from 'zod'
import { mapRuntimeFailureCode } from '../node/errors/mapRuntimeFailureCode.ts'
import { sha256Hex } from '../node/sha256Hex.ts'
import { classifyFailure } from './classifyFailure.ts'
import { ProductError, WorkspaceBusyError } from './ProductError.ts'
import type { SourceFailure } from './sourceFailure.ts'
import {
  describeStorageFailure,
  EvidenceUnavailableError,
  WorkspaceSaveError,
} from './storageErrors.ts'

const saveFailure = (code: string) =>
  new WorkspaceSaveError(Object.assign(new Error('refused'), { code }))
const carried: SourceFailure = { stage: 'scan', code: 'rate-limit', count: 4 }
/**
 * Destructuring calls this getter, so `flattenErrorText` meets the exception inside its own `try`
 * and yields an empty text.
 */
const unreadable = {
  get message() {
    throw new Error('gone')
  },
}

// Several rows hold two signals to fix which one wins. `Status 429 after 401` yields
// `authentication`, whose pattern is tried before the one for rate limits, yet reports 429, the
// number that follows the word status.
test.each<[string, unknown, Partial<SourceFailure>]>([
  [
    'a busy workspace, though its code is a conflict',
    new WorkspaceBusyError(),
    { stage: 'storage', code: 'unavailable', issue: 'workspace-busy' },
  ],
  ['a busy file', saveFailure('EBUSY'), { stage: 'storage', code: 'unavailable' }],
  ['a refused save', saveFailure('EACCES'), { stage: 'storage', code: 'permission' }],
  [
    'locked evidence',
    new EvidenceUnavailableError('storage-busy'),
    { stage: 'storage', code: 'unavailable', issue: 'workspace-busy' },
  ],
  ['a carried failure', new ProductError('internal', '', { failure: carried }), carried],
  [
    'an invalid carried failure',
    new ProductError('not-found', '', { failure: { ...carried, more: 1 } }),
    { code: 'not-found' },
  ],
  ['a product error that says nothing', new ProductError('conflict', ''), { code: 'unknown' }],
  [
    'an unavailable runtime',
    new ProductError('runtime-unavailable', 'Start it first.'),
    { code: 'unavailable' },
  ],
  ['an invalid record', z.string().safeParse(1).error, { code: 'invalid-output' }],
  ['the first of two matches', 'Status 429 after 401', { code: 'authentication', httpStatus: 429 }],
  [
    'a time-out at a gateway',
    { message: 'The request timed out', response: {}, cause: { statusCode: 504 } },
    { code: 'timeout', httpStatus: 504 },
  ],
  ['a status line', 'HTTP/1.1 503 Unwell', { code: 'unavailable', httpStatus: 503 }],
  [
    'the first provider code in their order',
    new Error('ECONNRESET', { cause: new Error('quotaExceeded') }),
    { code: 'unavailable', providerCode: 'quotaExceeded' },
  ],
  ['a programming fault', new TypeError('x is undefined'), { code: 'internal-error' }],
  ['a failed request', new TypeError('fetch failed'), { code: 'unavailable' }],
  ['a bound that was missed', new RangeError('timeout'), { code: 'internal-error' }],
  ['nothing at all', undefined, { code: 'unknown' }],
  ['a thing that cannot be read', unreadable, { code: 'unknown' }],
])('classifies %s', (_name, failure, expected) => {
  // `count` comes last so that the 2 passed in wins over the carried failure's 4, while its stage
  // `scan` replaces `read`.
  expect(classifyFailure(failure, 'read', 2)).toEqual({ stage: 'read', ...expected, count: 2 })
})

test('only a failure with words has a fingerprint, and it covers its causes', () => {
  const failure = new Error('outer', { cause: 'inner' })
  const { fingerprint } = classifyFailure(failure, 'read', 1, sha256Hex)
  // The empty code, status and error between message and cause still get their separators, hence
  // four spaces.
  expect(fingerprint).toBe(sha256Hex('outer    inner'))
  // Here the text is nothing but separators, which `trim` empties, so no digest is taken.
  expect(classifyFailure(new Error(''), 'read', 1, sha256Hex)).not.toHaveProperty('fingerprint')
})

test.each<[string, unknown, Partial<SourceFailure>]>([
  ['rate-limited', '', { code: 'rate-limit' }],
  ['timeout', 'HTTP 401', { code: 'timeout' }],
  ['incomplete-coverage', '', { stage: 'scan', code: 'incomplete' }],
  ['provider', '', { code: 'provider-stopped' }],
  ['provider', 'forbidden', { code: 'permission', fingerprint: sha256Hex('forbidden') }],
  ['something-new', '', { code: 'unknown' }],
])('an AI run that ended with %s and "%s"', (code, error, expected) => {
  // Here the row comes last, so `scan` can replace the stage `runtime`.
  expect(mapRuntimeFailureCode(code, error)).toEqual({ stage: 'runtime', count: 1, ...expected })
})

test('a refused save names the file that people know', () => {
  const path = '/Work/Plan.md.tmp-3f2b8c1e-0a4d-4c55-9b7e-6d2f1a0c9e88'
  const cause = Object.assign(new Error('refused'), { code: 'EACCES', path })
  expect(describeStorageFailure(new WorkspaceSaveError(cause))).toContain('“/Work/Plan.md”')
})

test('a database says in the same words as a file that the disk is full', () => {
  // Plain objects with a code suffice here; no error class is needed.
  const [file, database] = ['ENOSPC', 'SQLITE_FULL'].map((code) => describeStorageFailure({ code }))
  expect(database).toBe(file)
  expect(file).toContain('The disk is full.')
})
