/*
 * Kills the built application while an agent is answering, starts it again on the same data and
 * checks that the conversation can go on. This runs once for each of two agents, and twice in a
 * row within the same conversation. The functions read and isSaid look at the variables
 * application and conversationId, so they follow each restart without being made anew.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { defaultRunProfile } from '../src/shared/records/runProfiles.ts'
import { startAgents } from './agents/startAgents.ts'
import { builtApplication } from './support/builtApplication.ts'
import { identity, makeHome } from './support/makeHome.ts'
import { runApplication } from './support/runApplication.ts'
import { startKeyStore } from './support/startKeyStore.ts'
import { startSessionBus } from './support/startSessionBus.ts'

const built = builtApplication()

test.each([
  { agent: 'claude', providerId: 'anthropic' },
  { agent: 'codex', providerId: 'openai' },
] as const)(
  'a crash in the middle of an answer of $agent ends the answer, not the conversation',
  async ({ agent, providerId }) => {
    const agents = await startAgents()
    agents.when('count', async (model) => {
      // Counts without end, so the answer can't be complete before the kill, however late that
      // comes.
      for (let number = 1; ; number++) await model.say(`${number} `)
    })
    const busAddress = await startSessionBus()
    await startKeyStore(busAddress)
    const home = await makeHome()
    const runProfile = defaultRunProfile(providerId)
    const start = async () => {
      const application = runApplication(built.program, join(home, 'data'), busAddress, agents)
      await application.nextPage()
      return application
    }

    let application = await start()
    await application.invoke('settings.update', { selectedRuntimeProviderId: providerId })
    const workspace = { path: join(home, 'Work'), personalization: identity }
    await application.invoke('workspace.create', workspace)
    // Undefined in the first round, which starts a new conversation. The second round cuts an
    // answer in a conversation that has been through a crash already.
    let conversationId: string | undefined
    const read = async () => {
      const page = { direction: 'latest', limit: 1 } as const
      return application.invoke('runtime.conversations.read', {
        conversationId: conversationId!,
        page,
      })
    }
    const isSaid = async (text: string) =>
      (await read()).events.some((event) => event.type === 'assistant' && event.text.includes(text))

    for (let round = 0; round < 2; round++) {
      const cut = await application.invoke('runtime.start', {
        prompt: 'Count',
        conversationId,
        runProfile,
      })
      conversationId = cut.conversationId
      await expect.poll(() => isSaid('2 ')).toBe(true)
      // KILL leaves the application no chance to save or tidy up, so what is found later was
      // stored while the answer was still coming in.
      spawnSync('kill', ['-KILL', ...application.processes(built.program).map(String)])
      // The next start uses the same data folder, so every process of the old one has to be gone
      // first.
      await expect.poll(() => application.processes()).toEqual([])

      application = await start()
      await application.invoke('workspace.current', {})
      const { summary, events } = await read()
      expect(summary.status).toBe('failed')
      // The cut run is closed with an event of its own, after the text that was already said.
      expect(events.at(-1)).toMatchObject({ runId: cut.runId, type: 'failed', code: 'cancelled' })
      expect(await isSaid('2 ')).toBe(true)

      await application.invoke('runtime.start', { prompt: 'Go on', conversationId, runProfile })
      await expect.poll(async () => (await read()).summary.status).toBe('completed')
      // The last two prompts over all starts of the agent: "Count" from before the crash and "Go
      // on" from after it. The same sessionId shows that the agent resumes its session instead of
      // beginning a new one.
      const [before, now] = agents
        .starts(agent)
        .flatMap(({ asked }) => asked)
        .slice(-2)
      expect(now).toMatchObject({ prompt: 'Go on', sessionId: before!.sessionId })
    }
  },
)
