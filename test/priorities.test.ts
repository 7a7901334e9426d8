import { expect, test, vi } from 'vitest'
import type { RoutineId } from '../src/shared/records/routines.ts'
import { tellStory } from './agents/story/story.ts'
import { startAiShell } from './support/startAiShell.ts'

const patience = { timeout: 60_000, interval: 200 }

async function openDay(...world: Parameters<typeof startAiShell>) {
  const opened = await startAiShell(...world)
  const { request } = opened
  await request('connectors.catalog', { refresh: true, providerId: 'anthropic' })
  return {
    ...opened,
    async run(routineId: RoutineId) {
      const { occurrenceId } = await vi.waitFor(
        () => request('routines.runNow', { routineId }),
        patience,
      )
      return vi.waitFor(async () => {
        const run = await request('routines.occurrence', { occurrenceId })
        expect(run?.completedAt).toBeTruthy()
        return run!
      }, patience)
    },
  }
}

test('priorities come from the mail, with the words that prove them', async () => {
  const { request, run } = await openDay(tellStory())
  await request('workingPicture.addContext', { text: 'I lead Birkholm.' })
  await run('email-triage')
  const { state, stepReceipts } = await run('working-picture')
  expect([state, stepReceipts[0]?.verification?.status]).toEqual(['completed', 'verified'])

  const { priorities, evidence, revision } = (await request('workingPicture.get', {}))!
  expect(priorities[0]).toMatchObject({ title: 'Odense hall', origin: 'inferred' })
  for (const { grounding = [] } of priorities) {
    const [{ evidenceId, quote } = { evidenceId: '', quote: '' }] = grounding
    const source = { id: evidenceId, pictureRevision: revision }
    const { text, kind } = await request('workingPicture.evidence', source)
    expect([kind, text]).toEqual(['email', expect.stringContaining(quote)])
  }
  expect(evidence[0]).toMatchObject({ kind: 'user', title: 'What you’ve shared' })
}, 120_000)
