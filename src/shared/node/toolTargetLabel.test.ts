/*
 * Pins the label for each family of tools, and the calls that must get none: tools without a rule,
 * inputs that are no object, and targets such as an undo token that say nothing to a reader.
 */
import { expect, test } from 'vitest'
import { toolTargetLabel } from './toolTargetLabel.ts'

/**
 * 130 characters, so over the limit of 120: the label keeps the first 117 and adds an ellipsis,
 * 118 in all.
 */
const longPath = `notes/${'x'.repeat(124)}`

test.each([
  ['mcp__tav__memory_search', { text: '  the   budget\nfor May ' }, 'the budget for May'],
  ['mcp__tav__memory_create', { title: 'Budget', documentId: 'd' }, 'Budget'],
  ['mcp__tav__memory_append', { documentId: 'budget' }, 'budget'],
  ['mcp__tav__file_read', { path: longPath }, `${longPath.slice(0, 117)}…`],
  ['mcp__tav__file_move', { source: 'a.md', destination: 'b.md' }, 'b.md'],
  ['mcp__tav__file_undo', { undoToken: 'token' }, null],
  ['mcp__tav__command_execute', { command: 'ls' }, 'Command'],
  ['mcp__tav__command_execute', { command: 'ls', cwd: 'reports' }, 'Command in reports'],
  ['mcp__tav__obligation_promote_from_memory', { items: [{ sourceSelector: 'Plan' }] }, 'Plan'],
  ['mcp__tav__obligation_complete', { selectors: ['Invoice', 'Call'] }, 'Invoice'],
  ['mcp__tav__connector_tool_call', { toolName: 'search' }, null],
  ['WebSearch', { query: 'private' }, null],
  ['mcp__tav__memory_read', 'rubbish', null],
])('%s of %j is labelled %j', (toolName, input, label) => {
  expect(toolTargetLabel(toolName, input)).toBe(label)
})
