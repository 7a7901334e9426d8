import { expect, onTestFinished, vi } from 'vitest'
import type { Model } from '../agents/model/Model.ts'
import { load } from '../agents/model/steps.ts'
import { settleTime } from '../agents/sources/times.ts'
import { tellStory } from '../agents/story/story.ts'
import { startAiShell } from './startAiShell.ts'

const patience = { timeout: 60_000, interval: 200 }
const none = undefined as never

/** The whole application over the story's mail and meetings, with a clock that moves. */
export async function beginDay(providerId: 'anthropic' | 'openai') {
  const first = await startAiShell(tellStory({ threadsADay: 1 }))
  const { agents } = first
  onTestFinished(() => void vi.useRealTimers())
  let application: Pick<typeof first, 'request' | 'shell' | 'events' | 'quit'> = first
  const request: typeof first.request = (...asked) => application.request(...asked)
  const runProfile = { providerId, modelId: null, reasoningOptionId: null }
  const localDate = () => new Date().toLocaleDateString('sv', { timeZone: 'Europe/Berlin' })
  agents.when('What did I promise', async (model) => JSON.stringify(await findMail(model, 'david')))

  const untilSetup = (expected: object) =>
    vi.waitFor(
      async () => expect(await request('setup.get', none)).toMatchObject(expected),
      patience,
    )
  const findThread = (subject: string) =>
    vi.waitFor(async () => {
      const { items } = await request('email.triage.get', {})
      const thread = items.find((each) => each.thread.subject === subject)?.thread
      expect(thread).toBeDefined()
      return thread!
    }, patience)
  const openTasks = async () => (await request('obligations.week', {})).open
  const priorities = async () => (await request('workingPicture.get', {}))?.priorities ?? []
  return {
    request,
    priorities: async () => (await priorities()).map(({ title }) => title),
    tasks: async () => (await openTasks()).map(({ text }) => text),

    async setUp() {
      const chosen = { conversationOverride: null, backgroundOverride: null, routineOverrides: [] }
      await request('settings.aiDefaults.apply', { defaultProfile: runProfile, ...chosen })
      const { accounts } = await request('connectors.catalog', { refresh: true, providerId })
      const own = accounts.filter(({ runtimeProviderId }) => runtimeProviderId === providerId)
      const selectedExternalAccountIds = own.map(({ externalAccountId }) => externalAccountId)
      await vi.waitFor(
        () => request('setup.learning.start', { selectedExternalAccountIds }),
        patience,
      )
      await untilSetup({ lifecycle: 'ready' })
      const { handoff } = await request('setup.handoff', none)
      await request('setup.acknowledge', { token: handoff!.token })
    },

    /** Tavrin ends with the computer, and begins again at this time. */
    async sleepUntil(time: string, timezone?: string) {
      await application.quit()
      const now = Date.parse(settleTime(time.replace('tomorrow', 'today+1')))
      vi.useFakeTimers({ toFake: ['Date'], now, shouldAdvanceTime: true })
      application = await first.startAgain()
      await vi.waitFor(() => expect(application.shell.workspace.isOpen).toBe(true), patience)
      if (timezone) await request('workspace.timezone.update', { preference: timezone })
    },

    /** What was prepared for one of today's meetings. */
    brief: (title: string) =>
      vi.waitFor(async () => {
        const { snapshot } = await request('briefing.get', { localDate: localDate() })
        const meeting = snapshot?.meetings.find((each) => each.title === title)
        expect(meeting?.preparation?.status).toBe('ready')
        return meeting!.briefMarkdown
      }, patience),

    async ask(prompt: string) {
      const { runId } = await request('runtime.start', { prompt, runProfile })
      return vi.waitFor(() => {
        const said = application.events.flatMap(({ channel, payload }) =>
          channel === 'runtime.event' && payload.event.runId === runId ? [payload.event] : [],
        )
        expect(said.at(-1)?.type).toBe('completed')
        return said.map((event) => ('text' in event ? event.text : '')).join('')
      }, patience)
    },

    /** Makes a task of a suggestion. */
    accept: (text: string) =>
      vi.waitFor(async () => {
        const { items } = await request('obligations.review.all', {})
        const suggestion = items.find(({ draft }) => draft.text === text)
        expect(suggestion).toBeDefined()
        const candidateIds = [suggestion!.candidateId]
        await request('obligations.review.all.resolve', { candidateIds, disposition: 'accept' })
      }, patience),

    async complete(text: string) {
      const task = (await openTasks()).find((each) => each.text === text)!
      const { obligationId, revision: expectedRevision } = task
      await request('obligations.complete', { obligationId, expectedRevision })
    },

    async reply(subject: string) {
      const thread = await findThread(subject)
      return request('email.draft.generate', { threadId: thread.threadId, mode: 'reply' })
    },
  }
}

async function findMail(model: Model, words: string) {
  if (model.agent === 'claude') {
    const tool = 'mcp__claude_ai_Gmail__search_threads'
    await load(model, tool)
    return model.use(tool, { query: words })
  }
  const call = (toolName: string, input: object) =>
    model.use<{ message_ids: string[] }>('connector_tool_call', { toolName, input })
  const found = await call('mcp__codex_gmail__search_email_ids', { query: words })
  return call('mcp__codex_gmail__batch_read_email', found)
}
