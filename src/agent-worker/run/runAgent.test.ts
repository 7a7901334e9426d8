import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { AgentScript } from '../../../test/programs/standInAgent.ts'
import { bundlePrograms } from '../../../test/support/bundlePrograms.ts'
import type { AgentWorkerOutboundMessage } from '../../shared/records/agentWorkerProtocol.ts'
import { MainProcess } from '../MainProcess.ts'
import { runAgent } from './runAgent.ts'

afterEach(() => vi.useRealTimers())

test('an agent that hangs after its result does not hold up the run', async () => {
  const workspacePath = await bundlePrograms({ agent: 'test/programs/standInAgent.ts' })
  const usage = { input_tokens: 1, output_tokens: 1 }
  const steps: AgentScript['steps'] = [
    { say: { type: 'result', subtype: 'success', usage } },
    { hang: true },
  ]
  await writeFile(join(workspacePath, 'agent-script.json'), JSON.stringify({ steps }))
  const told: string[] = []
  const main = new MainProcess()
  main.connect({
    post(message) {
      const sent = message as AgentWorkerOutboundMessage
      if (sent.type === 'run-event') told.push(sent.event.type)
    },
  })

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const request = { runId: 'run', workspaceId: 'w', workspacePath, prompt: 'Hello' }
  const ended = runAgent(request, join(workspacePath, 'agent.mjs'), { main, activeRuns: new Map() })
  await expect.poll(() => told.at(-1), { timeout: 10_000 }).toBe('token-usage')
  await vi.advanceTimersByTimeAsync(59_000)
  expect(told.at(-1)).toBe('token-usage')
  // It is asked to leave first, then killed.
  await vi.advanceTimersByTimeAsync(10_000)
  await ended
  expect(told.at(-1)).toBe('completed')
})
