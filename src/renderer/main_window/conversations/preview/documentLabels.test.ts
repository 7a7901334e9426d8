/*
 * Fixes the wording of titles, kinds and places at their edge cases.
 */
import { expect, test } from 'vitest'
import type { ContentLocator } from '../../../../shared/records/library.ts'
import {
  documentKindLabel,
  documentTitleWithoutExtension,
  locatorDisplayLabel,
} from './documentLabels.ts'

// Only the last ending goes; a bare dot or a very long ending stays.
test.each([
  ['report.final.pdf', 'report.final'],
  ['.profile', ''],
  ['Minutes.', 'Minutes.'],
  ['plan.a-very-long-ending', 'plan.a-very-long-ending'],
])('the title of %s is "%s"', (name, title) => {
  expect(documentTitleWithoutExtension(name)).toBe(title)
})

// A usable ending names the kind; otherwise the media type does.
test.each([
  ['image/jpeg', 'Scans/scan.jpeg', 'JPEG'],
  ['video/mp4', 'Films/harbor.from-the-air', 'Video'],
  ['text/plain', 'Notes/harbor', 'Document'],
])('%s at %s is shown as %s', (mediaType, path, label) => {
  expect(documentKindLabel(mediaType, path)).toBe(label)
})

// 59,999 ms is cut to 0:59, not rounded up; 3,725 seconds read as 62:05, without hours.
test.each<[ContentLocator, string]>([
  [{ kind: 'time-range', startMs: 59_999, endMs: 3_725_000 }, '0:59–62:05'],
  [{ kind: 'sheet-cell', sheet: 'May', cell: 'B3' }, 'May · B3'],
  [{ kind: 'line-range', start: 3, end: 9 }, 'Lines 3–9'],
])('%j is read as %s', (locator, label) => {
  expect(locatorDisplayLabel(locator)).toBe(label)
})
