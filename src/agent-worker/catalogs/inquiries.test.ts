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
  await writeFile(executablePath, "console.error('No settings. '.repeat(300)); process.exit(3)")
  host.post({ type: 'usage', requestId: 'broken', executablePath, workspacePath })
  const { usage, error } = await host.next(
    'usage-result',
    ({ requestId }) => requestId === 'broken',
  )
  expect(usage).toBeNull()
  expect(error).toMatch(/exited with code 3.*No settings/)
  expect(usageReportSchema.shape.message.parse(error)).toBe(error)
})

test('a usage read ends at once when it is cancelled or asked for again', async () => {
  const { workspacePath } = await host.prepareWorkspace('')
  const executablePath = join(workspacePath, 'silentAgent.mjs')
  await writeFile(executablePath, 'setInterval(() => {}, 1000)')
  const inquiry = { requestId: 'usage', executablePath, workspacePath }
  const replies = () =>
    host.messages.filter(
      (message) => message.type === 'usage-result' && message.requestId === 'usage',
    )

  host.post({ type: 'usage', ...inquiry })
  host.post({ type: 'usage', ...inquiry })
  await expect.poll(replies).toHaveLength(1)
  host.post({ type: 'cancel-usage', requestId: 'usage' })
  host.post({ type: 'cancel-usage', requestId: 'another' })
  await expect.poll(replies).toHaveLength(2)
  expect(replies()).toEqual(
    Array(2).fill({
      type: 'usage-result',
      requestId: 'usage',
      usage: null,
      error: 'Claude usage could not load in time.',
    }),
  )
})

function optionNames({ reasoningOptions }: { reasoningOptions: { displayName: string }[] }) {
  return reasoningOptions.map(({ displayName }) => displayName)
}
