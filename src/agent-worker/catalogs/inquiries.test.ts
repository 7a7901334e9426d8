/*
 * Sends model, skill and usage requests to an agent worker and checks the messages that come back.
 * Each test prepares a workspace, posts a request and waits for the result of its type; where the
 * agent has to answer, the test orders that answer first. One host serves all the tests, so the
 * two that ask for usage pick their result by request id.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { AgentWorkerHost } from '../../../test/support/AgentWorkerHost.ts'
import { usageReportSchema } from '../../shared/records/runtimeStatus.ts'

let host: AgentWorkerHost
beforeAll(async () => {
  host = await AgentWorkerHost.start()
})
afterAll(() => host.stop())

test('the agent tells its models without being prompted, and an odd one spoils no other', async () => {
  // The default model supports effort but lists no levels, so it gets the three usual ones. Haiku
  // lists a level without supporting effort and gets none, and Sonnet loses the level that has no
  // name here. The id of 201 characters is too long for the catalog, so that model is missing from
  // the result.
  const models = [
    {
      value: 'default',
      resolvedModel: 'claude-opus-4-1',
      displayName: 'Default',
      supportsEffort: true,
    },
    { value: 'haiku', displayName: 'Haiku', supportedEffortLevels: ['low'] },
    {
      value: 'sonnet',
      displayName: 'Sonnet',
      supportsEffort: true,
      supportedEffortLevels: ['max', 'boundless'],
    },
    { value: 'x'.repeat(201), displayName: 'Odd' },
    { value: 'new', displayName: 'New', description: 'x'.repeat(301) },
  ].map((model) => ({ description: '', ...model }))
  const { notes, ...agent } = await host.prepareWorkspace('')
  host.agents.order('initialize', { answer: { models } })
  host.post({ type: 'model-catalog', requestId: 'models', ...agent })

  const { catalog, error } = await host.next('model-catalog-result')
  expect(error).toBeNull()
  expect(catalog?.models.map((model) => [model.displayName, optionNames(model)])).toEqual([
    ['Default · Opus 4.1', ['Light', 'Balanced', 'Deep']],
    ['Haiku', []],
    ['Sonnet', ['Maximum']],
    ['New', []],
  ])
  // An empty description is replaced by the display name: "Default · Opus 4.1" has 18 characters.
  // The one of 301 characters is cut to 300.
  expect(catalog?.models.map(({ description }) => description.length)).toEqual([18, 5, 6, 300])
  // Even an empty prompt would begin a turn that the user pays for.
  expect(notes().asked).toEqual([])
})

test('the agent tells its skills', async () => {
  const skills = [{ name: 'weekly', description: 'Reports.', argumentHint: '' }]
  const { notes: _, ...agent } = await host.prepareWorkspace('')
  host.agents.order('reload_skills', { answer: { skills } })
  host.post({ type: 'skill-catalog', requestId: 'skills', ...agent })
  const { catalog } = await host.next('skill-catalog-result')
  expect(catalog?.skills.map(({ id }) => id)).toEqual(['weekly'])
})

test('an agent that does not start is told by its reason, as far as a report has room', async () => {
  const { workspacePath } = await host.prepareWorkspace('')
  const executablePath = join(workspacePath, 'brokenAgent.mjs')
  // The script writes 3,900 characters before it exits, far more than the 500 that failureText
  // lets through.
  await writeFile(executablePath, "console.error('No settings. '.repeat(300)); process.exit(3)")
  host.post({ type: 'usage', requestId: 'broken', executablePath, workspacePath })
  const { usage, error } = await host.next(
    'usage-result',
    ({ requestId }) => requestId === 'broken',
  )
  expect(usage).toBeNull()
  expect(error).toMatch(/exited with code 3.*No settings/)
  // Parsing returns the same text only if the cut message fits the field of the report.
  expect(usageReportSchema.shape.message.parse(error)).toBe(error)
})

test('usage that nobody understands is told as such', async () => {
  const { notes: _, ...agent } = await host.prepareWorkspace('')
  // The flag is neither true nor false, so the mapped report doesn't fit its schema.
  const rate_limits = { extra_usage: { is_enabled: 'maybe' } }
  host.agents.order('get_usage', { answer: { rate_limits_available: true, rate_limits } })
  host.post({ type: 'usage', requestId: 'odd', ...agent })
  expect(await host.next('usage-result', ({ requestId }) => requestId === 'odd')).toMatchObject({
    usage: null,
    error: 'Claude returned usage information in an unsupported format.',
  })
})

function optionNames({ reasoningOptions }: { reasoningOptions: { displayName: string }[] }) {
  return reasoningOptions.map(({ displayName }) => displayName)
}
