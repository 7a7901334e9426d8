/*
 * Starts a workspace shell, chooses the AI and creates a workspace in it, then returns helpers for
 * talking. The provider is set before the workspace is created, and `send` uses the default run
 * profile of that same provider. Whatever the window is told gathers in `events`; `eventsOf`
 * filters that list anew at each call, and `endOf` polls it.
 */
import { join } from 'node:path'
import { expect } from 'vitest'
import type { RequestInput } from '../../src/shared/contract/ChannelContract.ts'
import { defaultRunProfile } from '../../src/shared/records/runProfiles.ts'
import type { StandInAgents } from '../agents/StandInAgents.ts'
import { identity, makeHome } from './makeHome.ts'
import { startWorkspaceShell } from './startWorkspaceShell.ts'

type Message = Omit<RequestInput<'runtime.start'>, 'prompt'>

/** The application with a workspace and an AI, for a user who talks. */
export async function startTalking(
  agents: StandInAgents,
  providerId: 'anthropic' | 'openai' = 'openai',
) {
  const home = await makeHome()
  const shell = await startWorkspaceShell(home, agents)
  const { request, events } = shell
  await request('settings.update', { selectedRuntimeProviderId: providerId })
  await request('workspace.create', { path: join(home, 'Work'), personalization: identity })
  const runProfile = defaultRunProfile(providerId)

  /** Of a run, as the window learns of them. */
  const eventsOf = (runId: string) =>
    events.flatMap(({ channel, payload }) =>
      channel === 'runtime.event' && payload.event.runId === runId ? [payload.event] : [],
    )
  return {
    ...shell,
    home,
    runProfile,
    eventsOf,
    // `message` is spread last, so a caller can replace the run profile for a single prompt.
    send: (prompt: string, message: Message = {}) =>
      request('runtime.start', { prompt, runProfile, ...message }),
    /** How the run ended. */
    async endOf(runId: string) {
      const last = () => eventsOf(runId).at(-1)
      // Before the run's first event the type is undefined, which fails the match and is polled
      // again.
      await expect.poll(() => last()?.type).toMatch(/completed|failed/)
      return last()!
    },
    read: (conversationId: string) =>
      request('runtime.conversations.read', { conversationId, page: { direction: 'latest' } }),
  }
}
