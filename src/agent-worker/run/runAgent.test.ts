/*
 * Plays an agent that gives its result and then hangs, and checks that the run completes only
 * after the agent's time to leave has passed.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { startAgents } from '../../../test/agents/startAgents.ts'
import type { AgentWorkerOutboundMessage } from '../../shared/records/agentWorkerProtocol.ts'
import { MainProcess } from '../MainProcess.ts'
import { runAgent } from './runAgent.ts'

afterEach(() => vi.useRealTimers())

test('an agent that hangs after its result does not hold up the run', async () => {
  const agents = await startAgents()
  const usage = { input_tokens: 1, output_tokens: 1 }
  agents.when('Hello', async (model) => {
    await model.take({ message: { type: 'result', subtype: 'success', usage } })
    await model.take({ hang: true })
  })
  const told: string[] = []
  const main = new MainProcess()
  main.connect({
    post(message) {
      const sent = message as AgentWorkerOutboundMessage
      if (sent.type === 'run-event') told.push(sent.event.type)
    },
  })

  // Faked before `runAgent` starts, so that its timer for leaving obeys the test's clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const request = { runId: 'run', workspaceId: 'w', workspacePath: agents.folder, prompt: 'Hello' }
  const ended = runAgent(request, agents.claude, { main, activeRuns: new Map() })
  await expect.poll(() => told.at(-1)).toBe('token-usage')
  // One second short of the 60 that `runAgent` grants, so nothing may have ended yet. The next 10
  // seconds bring the clock to 69 and past that limit.
  await vi.advanceTimersByTimeAsync(59_000)
  expect(told.at(-1)).toBe('token-usage')
  // It is asked to leave first, then killed.
  await vi.advanceTimersByTimeAsync(10_000)
  await ended
  expect(told.at(-1)).toBe('completed')
})
