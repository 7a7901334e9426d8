/*
 * Runs the validator over tables of valid and invalid calls, standalone and in batches. Each table
 * row holds issues already computed as the table is built, and the test bodies only compare them.
 * Faults are flattened to "field: message", so one pattern checks both the place and the wording.
 */
import { expect, test } from 'vitest'
import { validateBrowserToolCall } from './validateBrowserToolCall.ts'

/**
 * A null from the validator becomes an empty list, so valid calls compare as having no issues.
 */
const issuesOf = (tool: string, input: unknown) =>
  validateBrowserToolCall(`mcp__claude-in-chrome__${tool}`, input)?.issues.map(
    ({ field, message }) => `${field}: ${message}`,
  ) ?? []
const inBatch = (...actions: unknown[]) => issuesOf('browser_batch', { actions })

/**
 * Zero is falsy yet a valid tab, so a mere truthiness check in the validator would fail these
 * rows.
 */
const anyTab = { tabId: 0 }

test.each([
  ['another tool', validateBrowserToolCall('mcp__gmail__search', null)],
  ['navigation to a URL without a tab', issuesOf('navigate', { url: 'https://example.com' })],
  ['back, in a tab', issuesOf('navigate', { url: 'back', tabId: 7 })],
  ['the first tab', issuesOf('read_page', anyTab)],
  ['a tool that needs no page', issuesOf('tabs_context_mcp', {})],
  [
    'reading, then leaving the page',
    inBatch(
      { name: 'read_page', input: anyTab },
      { name: 'navigate', input: { url: 'https://example.com', tabId: 0 } },
    ),
  ],
])('valid arguments: %s', (_, found) => {
  // The row for another tool calls the validator directly and holds undefined or null rather than
  // a list.
  expect(found ?? []).toEqual([])
})

// In the last row the actions are bare strings instead of objects, so none has a name. Twelve such
// faults are cut to the eight that are reported.
test.each([
  ['no arguments', issuesOf('read_page', undefined), [/^request: Expected an object/]],
  ['a list as arguments', issuesOf('find', []), [/^request: Expected an object/]],
  ['a blank URL', issuesOf('navigate', { url: ' ' }), [/^url: Provide the URL/]],
  ['back without a tab', issuesOf('navigate', { url: 'back' }), [/^tabId: /]],
  ['a broken tab', issuesOf('navigate', { url: 'a.example', tabId: 3.5 }), [/^tabId: /]],
  ['a negative tab', issuesOf('get_page_text', { tabId: -1 }), [/^tabId: /]],
  ['a tab as text', issuesOf('computer', { tabId: '12' }), [/^tabId: Use a numeric tabId/]],
  ['an empty batch', inBatch(), [/^actions: Expected a nonempty array/]],
  [
    'navigation in a batch without a tab',
    inBatch({ name: 'navigate', input: { url: 'a.example' } }),
    [/^actions\[0\]\.input\.tabId: /],
  ],
  [
    'reading a page just navigated to',
    inBatch(
      { name: 'navigate', input: { url: 'a.example', tabId: 1 } },
      { name: 'get_page_text', input: { tabId: 1 } },
    ),
    [/^actions\[1\]: Navigate separately/],
  ],
  [
    'a full tool name in a batch, still checked by its short one',
    inBatch({ name: 'mcp__claude-in-chrome__read_page', input: {} }),
    [/^actions\[0\]\.name: Use the short tool name/, /^actions\[0\]\.input\.tabId: /],
  ],
  [
    'a batch in a batch',
    inBatch({ name: 'browser_batch', input: { actions: [] } }),
    [/^actions\[0\]\.input: browser_batch cannot be nested/],
  ],
  [
    'many mistakes',
    inBatch(...Array(12).fill('read_page')),
    Array(8).fill(/^actions\[\d\]\.name: /),
  ],
])('invalid arguments: %s', (_, found, expected) => {
  // Comparing whole lists also fixes the number and order of the issues, so an extra fault fails
  // the test.
  expect(found).toEqual(expected.map((issue) => expect.stringMatching(issue)))
})
