import { expect, test, vi } from 'vitest'
import { david, grete, museumAddress } from './agents/story/people.ts'
import { startAiShell } from './support/startAiShell.ts'

const anna = 'anna.berg@birkholm.example'
const patience = { timeout: 60_000, interval: 200 }

async function openCapture(providerId: string, ...world: Parameters<typeof startAiShell>) {
  const opened = await startAiShell(...world)
  const { request } = opened
  const runProfile = { providerId, modelId: null, reasoningOptionId: null }
  await request('connectors.catalog', { refresh: true, providerId })
  const routineId = 'task-capture'
  await vi.waitFor(() => request('routines.preference.update', { routineId, runProfile }), patience)
  return {
    ...opened,
    async capture() {
      const { occurrenceId } = await request('routines.runNow', { routineId })
      return vi.waitFor(async () => {
        const run = await request('routines.occurrence', { occurrenceId })
        expect(run?.completedAt).toBeTruthy()
        return run!
      }, patience)
    },
  }
}

test.each(['anthropic', 'openai'])(
  '%s makes tasks of what was promised, and suggestions of what others ask',
  async (providerId) => {
    const { capture, request } = await openCapture(providerId, {
      mail: [
        {
          ...{ service: 'gmail', address: anna },
          messages: [
            {
              ...{ at: 'today-2 10:00', from: david, subject: 'Two candidates' },
              text: 'Hello Anna, could you give me two slots next week? David',
            },
            {
              ...{ at: 'today-1 10:00', to: [david], subject: 'Re: Two candidates' },
              text: 'Yes. I will send you two slots by tomorrow.\n\n> could you give me two slots next week?',
            },
          ],
        },
        {
          ...{ service: 'outlook', address: museumAddress },
          messages: [
            {
              ...{ at: 'today-1 11:00', from: grete, subject: 'Benches' },
              text: 'Dear Anna, I will bring the plans of the boat hall. Grete',
            },
          ],
        },
      ],
      calendar: [
        { service: 'google', address: anna, events: [] },
        { service: 'outlook', address: museumAddress, events: [] },
      ],
    })
    expect(await capture()).toMatchObject({ state: 'completed', attention: 'none' })
    const { open } = await request('obligations.week', {})
    expect(open.map(({ text, direction }) => [text, direction]).sort()).toEqual([
      ['Bring the plans of the boat hall', 'owed_to_user'],
      ['Send you two slots by tomorrow', 'owed_by_user'],
    ])
    const { items } = await request('obligations.review.all', { cursor: null, limit: 100 })
    expect(items.map(({ draft, reviewReasons }) => [draft.text, ...reviewReasons])).toEqual([
      ['Give me two slots next week', 'suggested-request', 'question'],
    ])
    const [receipt] = await request('obligations.capture.activity', { limit: 5 })
    expect(receipt).toMatchObject({ outcome: 'succeeded', automaticallyAdded: 2, reviewQueued: 1 })
    expect(await request('obligations.capture.status', {})).toMatchObject({
      ...{ phase: 'idle', lastSucceededAt: receipt!.sourceRange!.through },
    })
  },
  90_000,
)
