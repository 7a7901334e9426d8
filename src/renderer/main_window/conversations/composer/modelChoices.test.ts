/*
 * Checks how a profile changes with the model, and which profile a conversation goes on with. The
 * small catalog is built so that both models offer low reasoning and only the large one offers
 * high.
 */
import { expect, test } from 'vitest'
import { makeRun } from '../../../../../test/support/conversations.ts'
import type { ModelCatalog } from '../../../../shared/records/runtimeStatus.ts'
import { reasoningOptions, selectedModel } from '../../shell/ai/modelChoices.ts'
import { latestRunProfile, withModel } from './modelChoices.ts'

const makeOption = (id: string, rank: number) => ({ id, rank, displayName: id, description: id })
const makeModel = (id: string, options: ReturnType<typeof makeOption>[]) => ({
  id,
  resolvedId: `${id}-1`,
  displayName: id,
  description: id,
  reasoningOptions: options,
})
const catalog: ModelCatalog = {
  schemaVersion: 1,
  providerId: 'openai',
  providerDisplayName: 'ChatGPT',
  status: 'ready',
  message: null,
  generatedAt: '2030-05-01T08:00:00Z',
  models: [
    makeModel('large', [makeOption('high', 2), makeOption('low', 0)]),
    makeModel('small', [makeOption('low', 0)]),
  ],
}

test('another model keeps the reasoning that it offers too', () => {
  const profile = { providerId: 'openai', modelId: 'large', reasoningOptionId: 'high' }
  // With no model named, high is still on offer and stays.
  expect(withModel(profile, catalog, null)).toEqual({ ...profile, modelId: null })
  // The small model has no high, so the choice falls back to null and not to low.
  expect(withModel(profile, catalog, 'small')).toEqual({
    ...profile,
    modelId: 'small',
    reasoningOptionId: null,
  })
  // An unknown model gets the options of the whole catalog, low just once, sorted by rank and not
  // as listed.
  expect(reasoningOptions(catalog, 'gone').map(({ id }) => id)).toEqual(['low', 'high'])
  expect(selectedModel(catalog, 'small-1')?.id).toBe('small')
})

test('a conversation goes on with the AI of its latest turn', () => {
  const profile = { providerId: 'openai', modelId: 'large', reasoningOptionId: null }
  const events = makeRun('run', [
    { type: 'user', text: 'One', runProfile: { ...profile, modelId: 'old' } },
    { type: 'run-profile', requested: profile, effective: profile, fallbackReason: null },
    { type: 'user', text: 'Two' },
  ])
  // The last user event has no profile and is passed over; the requested profile before it wins
  // over the older one.
  expect(latestRunProfile(events)).toEqual(profile)
  // Without the first two events there is no profile left to find.
  expect(latestRunProfile(events.slice(2))).toBe(null)
})
