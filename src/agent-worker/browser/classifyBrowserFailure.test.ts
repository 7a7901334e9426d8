/*
 * Checks how error texts are sorted into kinds and how an error text is drawn from a tool result.
 * The samples include line breaks, a curly apostrophe and a text that fits two kinds.
 */
import { expect, test } from 'vitest'
import { browserErrorText, classifyBrowserFailure } from './classifyBrowserFailure.ts'

// The `connector-write-disabled` row also contains "Permission denied", so it passes only while
// that kind is tried first.
test.each([
  ['target-unresolved', 'Tab 12 no longer exists.'],
  ['target-unresolved', 'Tab is not in\nthe current tab group'],
  ['target-unresolved', 'I couldn’t determine which page you mean'],
  ['disconnected', 'The browser extension is not running'],
  ['permission-denied', 'Permission for this site was denied'],
  ['classification-failed', 'Permission denied: connector-write-disabled'],
  ['invalid-arguments', 'Missing required parameter "ref"'],
  ['unknown', 'Something else'],
])('%s: %s', (kind, error) => {
  expect(classifyBrowserFailure(error, false)).toBe(kind)
  // An interruption outranks whatever the text says.
  expect(classifyBrowserFailure(error, true)).toBe('cancelled')
})

// Words alone make no error: without a flag, "Tab not found" is ordinary page or tool text.
test.each([
  ['a success', { content: [{ type: 'text', text: 'Tab not found' }] }, null],
  ['plain text', 'Tab not found', null],
  ['an error in words', { is_error: true, content: 'Tab not found' }, 'Tab not found'],
  [
    'an error in blocks',
    { isError: true, content: [{ type: 'text', text: 'a' }, null, { type: 'text', text: 'b' }] },
    'a\nb',
  ],
  [
    'an error without words',
    { isError: true, content: [{ type: 'image' }] },
    'The browser tool returned an error result.',
  ],
])('error text of %s', (_, result, text) => {
  expect(browserErrorText(result)).toBe(text)
})
