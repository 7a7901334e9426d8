/*
 * Runs partial events through runEventLabel and looks for a text in title and body joined by a
 * colon, then checks the names that toolLabel gives. The events are cast, so a row holds just the
 * fields that its case reads.
 */
import { expect, test } from 'vitest'
import type { RunEvent } from '../../../../shared/records/runs.ts'
import { runEventLabel } from './runEventLabel.ts'
import { toolLabel } from './toolLabel.ts'

const profile = { providerId: 'anthropic', modelId: null, reasoningOptionId: null }

test.each([
  [{ mode: 'import-review', type: 'completed' }, 'Import planning completed'],
  [
    { mode: 'import-review', type: 'failed', message: 'No place.' },
    'Import planning stopped: No place.',
  ],
  [
    { type: 'receipt', receipt: { status: 'succeeded', message: 'Sent.' } },
    'Action succeeded: Sent.',
  ],
  [
    {
      type: 'receipt',
      receipt: {
        status: 'blocked',
        message: '',
        accountProviderFamily: 'google-workspace',
        accountRole: 'work',
      },
    },
    'Action blocked: Work · Google Workspace',
  ],
  [
    { type: 'run-profile', effective: profile, fallbackReason: 'The model is away.' },
    'Run configuration: anthropic · provider default · automatic reasoning — The model is away.',
  ],
  [{ type: 'failed', code: 'redirected', message: 'Guided.' }, 'Response redirected: Guided.'],
])('an event reads "%s"', (event, text) => {
  // The row is spread last, so that a mode of its own replaces "interactive"; the import-review
  // rows reach the background texts this way.
  const { title, body } = runEventLabel({ mode: 'interactive', ...event } as RunEvent, 'Tavrin')
  expect(`${title}: ${body}`).toContain(text)
})

// "constructor" is inherited by plain objects, so this row fails if the lookup accepts more than
// the table's own entries.
test.each([
  ['mcp__tav__memory_search', 'Search memory'],
  ['mcp__tav__file_read', 'File Read'],
  ['mcp__mail__send', 'Send'],
  ['', 'Tool'],
  ['constructor', 'Constructor'],
])('the tool "%s" is called "%s"', (name, label) => {
  expect(toolLabel(name)).toBe(label)
})
