/*
 * Feeds whole runs to the log and compares everything it emitted with a single expected record.
 * The diagnostics are shared by the module, so each test installs a sink that collects into a new
 * `records`, and afterwards a silent one takes its place.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { diagnostics } from '../shared/diagnostics/DiagnosticsFacade.ts'
import { emptyTokenUsage } from '../shared/records/runProfiles.ts'
import type { RunEvent } from '../shared/records/runs.ts'
import { RunUsageLog } from './RunUsageLog.ts'

let records: unknown[]
beforeEach(() => {
  records = []
  diagnostics.install({ emit: (...record) => records.push(record), capture() {} })
})
afterEach(() => diagnostics.install({ emit() {}, capture() {} }))

const request = { runId: 'run', workspaceId: 'workspace', workspacePath: '/work', prompt: 'Hello' }
/**
 * Counts that stay null are left out of the record, which is why the first case expects only the
 * input and output tokens.
 */
const counts = { ...emptyTokenUsage, outputTokens: 7 }
const report = (inputTokens: number) => ({
  type: 'token-usage',
  usage: { ...counts, inputTokens, scope: 'query', coverage: 'partial' },
})
const common = { usageProvider: 'openai', attempt: 0, count: 1, durationMs: expect.any(Number) }

// In the first case 250 replaces 100 instead of adding up to 350, and the `failed` that follows
// `completed` changes nothing. The second has no usage report, so its record carries no token
// counts.
test.each([
  {
    name: 'counts the latest report, and not what nobody reported',
    events: [report(100), report(250), { type: 'completed' }, { type: 'failed', code: 'provider' }],
    fields: {
      usageStage: 'interactive',
      outcome: 'completed',
      usageCoverage: 'partial',
      usageScope: 'query',
      inputTokens: 250,
      outputTokens: 7,
    },
  },
  {
    name: 'says so when nothing is known',
    context: { usageContext: { stage: 'draft' as const, attempt: 2 } },
    events: [{ type: 'failed', code: 'cancelled' }],
    fields: {
      usageStage: 'draft',
      attempt: 2,
      outcome: 'cancelled',
      usageCoverage: 'unavailable',
    },
  },
])('the record of a run $name', ({ context, events, fields }) => {
  const log = new RunUsageLog({ ...request, ...context }, 'openai')
  for (const event of events) log.observe(event as RunEvent)
  expect(records).toEqual([['runtime.token-usage', { ...common, ...fields }]])
})
