/*
 * Pins the texts of the import helpers at the values where their wording changes: unit limits,
 * rounding, a bare root, and lists of none, one and two names.
 */
import { expect, test } from 'vitest'
import {
  describeImportCapabilities,
  formatImportBytes,
  formatImportDuration,
  importSourceLabel,
} from './importTexts.ts'

test('an import is told in plain figures and words', () => {
  expect([1023, 1536, 3 * 1024 ** 3].map(formatImportBytes)).toEqual(['1023 B', '1.5 KB', '3.0 GB'])
  // 0.2 is lifted to 1 second, and 61 seconds round up to 2 minutes.
  expect([0.2, 30, 61, 3600].map(formatImportDuration)).toEqual([
    '1 sec',
    '30 sec',
    '2 min',
    '1.0 hr',
  ])
  expect(['C:\\Users\\ann\\Old files\\', '/'].map(importSourceLabel)).toEqual([
    'Old files',
    'folder',
  ])
  // The pair is given in reverse, which shows that the order comes from the helper's own table.
  expect(
    [[], ['semantic.analyze'], ['media.transcribe', 'document.text']].map((available) =>
      describeImportCapabilities(available as never),
    ),
  ).toEqual([
    'files will be cataloged without content analysis.',
    'semantic analysis is available.',
    'local text extraction, and media transcription are available.',
  ])
})
